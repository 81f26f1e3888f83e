/*
 * Drives the whole program in a browser against a sample portal and a sample provider that run
 * locally. The setup puts two playlists into the program's database, then starts the host again
 * with the portal's address. The tests share that host and portal, so what one test leaves on the
 * portal is there for the next. Faults are switched on and off in the portal while a page is open,
 * and results are checked both on the screen and in the portal's own records.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import jsQR from 'jsqr'
import type { Locator, Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { startPortal, type RunningPortal } from '../../../../tools/portal/server.ts'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { AccessObjects } from '../../../database/access_objects.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import type { DeviceService } from '../../../platform/contracts.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

// Longer than usual, since machines that run tests are busy.
vi.setConfig({ testTimeout: 120_000 })

let provider: SampleProvider
let portal: RunningPortal
let program: TestProgram
prepareTests(async () => {
  // The provider starts first, because its address goes into the login of the playlists below.
  provider = await startProvider({ channels: 10, movies: 0, series: 0 })
  portal = await startPortal()
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  // The rows are written through a separate connection to the database file in the program's home.
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const { playlists } = new AccessObjects(connection)
  const login = { host: provider.address, username: 'demo', password: 'demo' }
  // Months count from zero, so these are 1 January and 1 June. The playlist used last is inserted
  // second on purpose: the first test expects it to reach the portal first.
  for (const [name, lastUsedAt] of [
    ['Old', new Date(2026, 0, 1)],
    ['Last used', new Date(2026, 5, 1)],
  ] as const) {
    // A set `lastRefreshedAt` marks the playlists as loaded before. With null, a refresh from the
    // portal would take the path for a first load.
    const createdAt = new Date()
    const more = { userAgent: 'VLC', createdAt, updatedAt: createdAt, lastRefreshedAt: createdAt, lastUsedAt }
    playlists.insertPlaylist({ name, kind: 'xtream', ...login, ...more })
  }
  connection.close()
  // The host is down while `.env` is written, so the one that the tests use starts with the
  // addresses already in place.
  await program.host.close()
  await writeFile(join(program.home, '.env'), `API_BASE_URL=${portal.address}\nPLATFORM_WEB_URL=${site()}\n`)
  await program.startHostAgain()
  // The program closes before the two servers that it talks to.
  return async () => {
    await program.close()
    await portal.close()
    await provider.close()
  }
})
afterEach(() => program.closePages())

/**
 * Keeps only scheme, host and port, so a path in the API's address doesn't get into the web links.
 */
const site = () => new URL(portal.address).origin
/**
 * Undefined until the program has registered with the portal, so a test has to wait for that
 * before it reads a field.
 */
const device = () => portal.devices.values().next().value!

/** Presses the key, then waits until the control of that name has the focus. */
async function press(page: Page, key: string, then: string | RegExp) {
  // The focused element and the named button must be one and the same. Waiting for it keeps the
  // next key from being sent before the focus has moved.
  await page.keyboard.press(key)
  await page
    .locator('[data-focused]')
    .and(page.getByRole('button', { name: then, exact: true }))
    .waitFor()
}

/** Lets the playlists go to the portal, unless an earlier test has done so. */
async function letPlaylistsGoThere() {
  const count = () => portal.devices.values().next().value?.entries.length ?? 0
  // With entries on the portal the notice has already been answered, and a click on its button
  // would wait in vain.
  if (count() > 0) return
  const home = await program.open('/home')
  await home.getByRole('button', { name: 'OK', exact: true }).click()
  await expect.poll(count).toBe(2)
}

/**
 * Reads the code from a screenshot, as a camera would, so a missing border or bad contrast can
 * show up too. The browser decodes the picture, and the pixels return as a plain array because
 * `evaluate` has to serialize them.
 */
async function readQrCode(page: Page, code: Locator) {
  const picture = (await code.screenshot()).toString('base64')
  const { pixels, width, height } = await page.evaluate(async (base64) => {
    const image = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)]))
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!
    canvas.drawImage(image, 0, 0)
    const { data, width, height } = canvas.getImageData(0, 0, image.width, image.height)
    return { pixels: [...data], width, height }
  }, picture)
  // Takes four bytes for each pixel. If no code is found the result is null, so this returns
  // undefined and the comparison with the link fails.
  return jsQR.default(Uint8ClampedArray.from(pixels), width, height)?.data
}

test('by remote: the notice is answered, the panel leads to the web, and the key is changed', async () => {
  const page = await program.open('/home', { permissions: ['clipboard-read', 'clipboard-write'] })
  const notice = page.getByText('Your playlists are now on 127.0.0.1 too')
  await notice.waitFor()
  await page.locator('[data-focused][aria-label=Movies]').waitFor()
  await press(page, 'ArrowUp', 'OK')
  await press(page, 'ArrowUp', 'Search')
  await press(page, 'ArrowDown', 'OK')
  // On a busy machine the program may only now have asked for its key.
  await expect.poll(() => portal.devices.size).toBe(1)
  // The device is registered by now, yet no playlist may be on the portal before the notice is
  // answered with OK.
  expect(device().entries).toEqual([])
  await press(page, 'Enter', 'Movies')
  await notice.waitFor({ state: 'detached' })
  await expect.poll(() => device().entries.map(({ name }) => name)).toEqual(['Last used', 'Old'])

  await page.goto(new URL('/playlists', page.url()).href)
  await page.locator('[data-focused]').waitFor()
  await press(page, 'ArrowRight', 'Device ID')
  const link = `${site()}/portal/link?d=${encodeURIComponent(device().id)}&k=${device().key}`
  expect(await readQrCode(page, page.getByRole('img', { name: 'QR code to sign in on the web' }))).toBe(link)
  await press(page, 'ArrowDown', 'Key')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(device().key)
  // Replaced by a mock, so that no real browser opens and the link can be checked.
  const browser = vi.spyOn(program.host.services.device as DeviceService, 'openInBrowser').mockResolvedValue()
  await press(page, 'ArrowDown', 'Open on the web')
  await page.keyboard.press('Enter')
  await expect.poll(() => browser.mock.calls).toEqual([[link]])
  await press(page, 'ArrowDown', 'Check for updates now')
  await page.keyboard.press('Enter')
  await page.getByText('Up to date').waitFor()

  await page.goto(new URL('/settings?section=about', page.url()).href)
  // Kept from before the attempts, since the row must still show this key after the failed one.
  const { key } = device()
  const change = async () => {
    await page.getByRole('button', { name: 'Portal access' }).click()
    await page.getByRole('button', { name: 'Change key' }).click()
    await page.getByRole('button', { name: 'Continue' }).click()
  }
  portal.faults.add('unavailable')
  await change()
  await page.getByText("Couldn't change the key.").waitFor()
  await page.getByText(`Key ${key}`).waitFor()
  portal.faults.clear()
  await change()
  await page.getByText('New key ready').waitFor()
  // As noted at `rotateKey`, the old key gives way only once the new one is used, so the new one
  // is read from `nextKey`.
  await page.getByText(`Key ${device().nextKey}`).waitFor()
})

test('on a phone in Arabic: the panel is a sheet, and a refused change is told', async () => {
  const phone = { device: 'phone', viewport: { width: 390, height: 844 }, locale: 'ar', hasTouch: true } as const
  await letPlaylistsGoThere()
  const page = await program.open('/playlists', phone)
  await page.getByRole('button', { name: 'الإدارة عبر الويب' }).tap()
  await page.getByRole('img', { name: 'رمز QR لتسجيل الدخول عبر الويب' }).waitFor()
  await page.keyboard.press('Escape')
  const entry = device().entries.find(({ name }) => name === 'Old')!
  // Locked on the portal only, so the program learns of it when the rename is refused.
  portal.change(entry, { locked: true })
  await page.getByRole('button', { name: 'Old', exact: true }).tap()
  await page.getByRole('button', { name: 'إعادة التسمية' }).tap()
  await page.locator('input[name=rename_field]').fill('New')
  // Playwright refuses to tap when several buttons match a name, hence `first`.
  await page.getByRole('button', { name: 'إعادة التسمية' }).first().tap()
  // The two escapes are Unicode isolates that keep the address left to right within the Arabic
  // sentence.
  await page.getByText('غيّرها على \u2066127.0.0.1\u2069 باستخدام رمز PIN.').waitFor()
})

/** Presses "Cancel" until the button no longer says so: the first press may come too early to count. */
const cancel = (page: Page) =>
  expect
    .poll(() =>
      page
        .getByRole('button')
        .filter({ hasText: 'Cancel' })
        .evaluateAll((all) => {
          // Clicks inside the page, which neither waits nor fails when no button matches. The
          // count is taken from the matches before the clicks, so the poll ends only in a later
          // round that finds none.
          for (const button of all) (button as HTMLElement).click()
          return all.length
        }),
    )
    .toBe(0)

test('a refused key is told, a silent portal can be left, and a playlist deleted there leaves a notice', async () => {
  await letPlaylistsGoThere()
  const page = await program.open('/settings?section=about')
  const row = page.getByRole('button', { name: 'Portal access' })
  const change = async () => {
    await row.click()
    await page.getByRole('button', { name: 'Change key' }).click()
    await page.getByRole('button', { name: 'Continue' }).click()
  }
  await row.waitFor()
  portal.refuseKey(device())
  await change()
  await page.getByText("Couldn't change the key. The portal no longer accepts this device's key.").waitFor()

  // A silent portal keeps the request open, so the row stays in its waiting state until the test
  // cancels.
  portal.faults.add('silent')
  await change()
  await row.getByText('Asking for a new key… · Cancel').waitFor()
  await cancel(page)
  await row.getByText(/^Key \d{6}$/).waitFor()
  portal.faults.clear()
  // The portal gives out a key again only while it's unused. With this reset, the refused request
  // can get a key through `#keyAfter` and is then sent once more, so the change succeeds where it
  // failed above.
  device().isKeyUsed = false
  await change()
  await page.getByText('New key ready').waitFor()

  await page.goto(new URL('/playlists', page.url()).href)
  portal.faults.add('silent')
  // Two quick presses begin one check.
  const check = page.getByRole('button', { name: 'Check for updates now' })
  // Both presses happen within the page, with only a microtask between them, which is closer
  // together than two Playwright clicks. The same button also cancels, so a second press that
  // counted would end the check.
  const goesOn = await check.evaluate(async (button) => {
    for (let press = 0; press < 2; press++) {
      ;(button as HTMLElement).click()
      await new Promise<void>(queueMicrotask)
    }
    // Twenty frames give the page time to draw, so the text that is returned is the settled one.
    for (let frame = 0; frame < 20; frame++) await new Promise(requestAnimationFrame)
    return button.textContent
  })
  expect(goesOn).toBe('Checking… · Cancel')
  await cancel(page)
  portal.faults.clear()

  // The rename works on the device but can't reach the portal, where the entry is still called
  // "Last used". That is why it's removed under the old name, while the notice at the end says
  // "Mine".
  portal.faults.add('unavailable')
  await page.getByRole('button', { name: 'Last used', exact: true }).click()
  await page.getByRole('button', { name: 'Rename' }).click()
  await page.locator('input[name=rename_field]').fill('Mine')
  await page.getByRole('button', { name: 'Rename' }).first().click()
  await page.getByRole('button', { name: 'Mine', exact: true }).waitFor()
  // Removed before the fault is cleared, so the first list that gets through already lacks the
  // entry.
  device().entries = device().entries.filter(({ name }) => name !== 'Last used')
  portal.faults.clear()
  // The user comes back from another window.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByText('Deleted on 127.0.0.1, and so gone from this device: Mine').waitFor()
})
