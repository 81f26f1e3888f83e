import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import type { PreferencesService } from '../../../core/settings/preferences.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

// Longer than usual, since machines that run tests are busy.
vi.setConfig({ testTimeout: 180_000 })

let program: TestProgram
let provider: SampleProvider
let connection: Awaited<ReturnType<typeof openConnection>>
prepareTests(async () => {
  ;[program, provider] = await Promise.all([TestProgram.start({ onboarding_completed_v1: true }), startProvider()])
  connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run(`UPDATE channels SET stream_url = ? || id || '.ts'`, [`${provider.address}/live/demo/demo/`])
  return async () => {
    connection.close()
    await program.close()
    await provider.close()
  }
})
beforeEach(async () => {
  connection.run('UPDATE channels SET last_watched_at = NULL')
  await (program.host.services.preferences as PreferencesService).remove('liveTv.selectedCategory.1')
})
afterEach(() => program.closePages())

async function press(page: Page, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key)
}

/** Waits until the button or row of this name has the focus. */
const focus = (page: Page, name: string) =>
  page
    .locator('[data-focused]')
    .and(page.getByRole('button', { name, exact: true }).or(page.getByRole('listitem').filter({ hasText: name })))
    .waitFor()

const picture = (page: Page) =>
  page.evaluate(() => {
    const video = document.querySelector('video')
    return video && !video.paused && video.currentTime > 0.2 ? { isHeard: !video.muted && video.volume > 0 } : null
  })

test('by remote: a category, its channels, a preview that is heard, and on to full screen over one connection', async () => {
  provider.requests.length = 0
  const page = await program.open('/live')
  await focus(page, 'All channels')
  await press(page, 'ArrowDown', 'ArrowDown')
  await page
    .getByRole('button', { name: /^Play .*Sport 16$/ })
    .first()
    .waitFor()
  await press(page, 'ArrowRight')
  await focus(page, 'Sport 2 HD')
  await press(page, 'Enter')
  await expect.poll(() => picture(page)).toEqual({ isHeard: true })
  await press(page, 'ArrowDown', 'ArrowDown')
  await focus(page, 'Sport 30 HD')
  await press(page, 'ArrowRight')
  await focus(page, 'Watch full screen')
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Sport 2' }).waitFor()
  await expect.poll(() => picture(page)).toEqual({ isHeard: true })
  expect(provider.requests.filter(({ path }) => path.endsWith('/2.ts'))).toHaveLength(1)
  await leavePlayer(page)
  await focus(page, 'Sport 2 HD')

  // Channel 30 is in the chosen category, channel 3 in another one.
  await press(page, '3', '0', 'Enter')
  await focus(page, 'Sport 30 HD')
  await press(page, '3')
  await page.getByText('003').waitFor()
  await focus(page, 'Cinema 3 HD')
  await press(page, '9', '9', '9', '9', 'Enter')
  await page.getByText('No channel 9999').waitFor()

  await press(page, 'ArrowLeft', 'ArrowLeft', 'ArrowDown', 'Enter')
  await focus(page, 'All Movies')
  await press(page, 'ArrowLeft', 'ArrowUp', 'Enter')
  await focus(page, 'Cinema 3 HD')
})

/** After the page's next load, holds back the host's messages from the first one that contains these words. */
async function holdBack(page: Page, words: string) {
  const held: (() => void)[] = []
  let isHeld = true
  await page.routeWebSocket(/./, (socket) => {
    const host = socket.connectToServer()
    host.onMessage((message) => {
      const pass = () => socket.send(message)
      // A list comes in several messages, so all later ones are held back, too.
      if (isHeld && (held.length > 0 || String(message).includes(words))) held.push(pass)
      else pass()
    })
  })
  const release = () => {
    isHeld = false
    for (const pass of held) pass()
  }
  return { held, release }
}

// `begins` is in the first message that is held back. Nothing has the focus before the categories are there.
test.each([
  { missing: 'playlist', begins: '"Sample"' },
  { missing: 'categories', begins: '"Cinema"' },
  { missing: 'channels', begins: 'News 1 HD' },
])('arrows pressed before the $missing are there lead to where they would have led', async ({ missing, begins }) => {
  const page = await program.open('/home')
  const { held, release } = await holdBack(page, begins)
  await page.goto(new URL('/live', page.url()).href)
  const frames = () =>
    page.evaluate(async () => {
      for (let frame = 0; frame < 60; frame++) await new Promise(requestAnimationFrame)
    })
  if (missing === 'channels') await focus(page, 'All channels')
  else await vi.waitUntil(() => held.length > 0)
  await frames()
  await press(page, 'ArrowRight', 'ArrowDown', 'ArrowDown')
  await frames()
  expect(held).not.toHaveLength(0)
  release()
  await focus(page, 'Cinema 3 HD')
})

test('a hidden category gives way to its neighbour, and the last one to all channels', async () => {
  connection.run("UPDATE categories SET is_hidden = name NOT IN ('Kids', 'Travel')")
  const page = await program.open('/live')
  await focus(page, 'All channels')
  await press(page, 'ArrowDown')
  connection.exec(`CREATE TRIGGER refuse BEFORE UPDATE OF is_hidden ON categories
    BEGIN SELECT RAISE(ABORT, 'worn out'); END`)
  await focus(page, 'Kids')
  await press(page, 'ContextMenu')
  await focus(page, 'Cancel')
  await press(page, 'ArrowRight', 'Enter')
  await page.getByText('Storage error.').waitFor()
  connection.exec('DROP TRIGGER refuse')
  for (const { name, channels, next } of [
    { name: 'Kids', channels: 143, next: 'Travel' },
    { name: 'Travel', channels: 143, next: 'All channels' },
  ]) {
    await focus(page, name)
    await press(page, 'ContextMenu')
    const question = page.locator('[data-place=top]').getByRole('heading')
    await expect.poll(() => question.textContent()).toBe(`Hide "${name}" — ${channels} channels`)
    await focus(page, 'Cancel')
    await press(page, 'ArrowRight', 'Enter')
    await page.getByText(`Hidden "${name}"`).waitFor()
    await focus(page, next)
    await expect(page.getByRole('button', { name: next, pressed: true }).count()).resolves.toBe(1)
  }
  connection.run('UPDATE categories SET is_hidden = 0')
})

test('a preview that the provider refuses says so, and comes back by itself', async () => {
  provider.faults.set('notFound', { only: '/live/' })
  const page = await program.open('/live')
  await page.getByRole('button', { name: /^Play/ }).first().click()
  await page.getByText('Preview unavailable').waitFor()
  provider.faults.clear()
  await expect.poll(() => picture(page)).toEqual({ isHeard: true })
})

test.each([
  { guide: 'without a guide', revision: 0 },
  { guide: 'with a guide', revision: 1 },
])('on an upright phone, $guide, the buttons stay where they are when the channels come', async ({ revision }) => {
  connection.run('UPDATE playlists SET active_epg_revision = ?', [revision])
  const page = await program.open('/home', {
    device: 'phone',
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  })
  const { release } = await holdBack(page, 'News 1 HD')
  await page.goto(new URL('/live', page.url()).href)
  const category = page.getByRole('button', { name: 'Filter by category' })
  const before = await category.boundingBox()
  release()
  await page.getByRole('list').getByText('News 1 HD').waitFor()
  expect(await category.boundingBox()).toEqual(before)
})

test('on a phone: a category by thumb, and a turned phone keeps the row at the top', async () => {
  const page = await program.open('/live', {
    device: 'phone',
    viewport: { width: 400, height: 800 },
    hasTouch: true,
    isMobile: true,
  })
  const list = page.getByRole('list')
  await list.getByText('HD').first().waitFor()
  await list.evaluate((element) => (element.scrollTop = element.scrollHeight))
  await page.getByRole('button', { name: 'Filter by category' }).tap()
  await page.getByRole('button', { name: 'Kids', exact: true }).tap()
  const firstInView = () =>
    page.evaluate(() => {
      const rows = [...document.querySelectorAll('[role=listitem]')].filter((row) => row.textContent?.includes('Kids'))
      const { top } = rows[0]!.parentElement!.getBoundingClientRect()
      return rows
        .map((row) => ({ name: row.textContent!, bottom: row.getBoundingClientRect().bottom }))
        .filter(({ bottom }) => bottom > top + 4)
        .sort((a, b) => a.bottom - b.bottom)[0]!.name
    })
  // The sheet, which has a list of its own, has closed.
  await expect.poll(() => page.getByRole('list').count()).toBe(1)
  await list.getByText('Kids 4 HD').waitFor()
  // The short list ends with its last row, however far down the long one was.
  await list.evaluate((element) => (element.scrollTop = element.scrollHeight))
  await expect.poll(firstInView).toContain('Kids')
  await list.evaluate((element) => (element.scrollTop = 8 + 76 * 20))
  await expect.poll(firstInView).toContain('Kids 284')
  await page.setViewportSize({ width: 800, height: 400 })
  await page.getByRole('heading', { name: 'CATEGORIES' }).waitFor()
  await expect.poll(firstInView).toContain('Kids 284')
})

test.each([
  'Documentaries and nature films from everywhere in the world',
  'أفلام وثائقية عن الطبيعة والتاريخ من كل مكان في العالم',
])('the end of a long category name comes into view while it has the focus: %s', async (name) => {
  connection.run("UPDATE categories SET name = ? WHERE provider_category_id = 'News'", [name])
  onTestFinished(() => void connection.run("UPDATE categories SET name = 'News' WHERE provider_category_id = 'News'"))
  const page = await program.open('/live')
  await focus(page, 'All channels')
  const label = page.getByRole('button', { name }).getByText(name)
  const isCut = () =>
    label.evaluate((label) => {
      const text = document.createRange()
      text.selectNodeContents(label)
      const [whole, seen] = [text.getBoundingClientRect(), label.getBoundingClientRect()]
      return getComputedStyle(label).direction === 'rtl' ? whole.left < seen.left : whole.right > seen.right
    })
  expect(await isCut()).toBe(true)
  await press(page, 'ArrowDown')
  await expect.poll(isCut, { timeout: 20_000 }).toBe(false)
  await press(page, 'ArrowUp')
  expect(await isCut()).toBe(true)
})

test('where there are no channels, a button that helps has the focus or is reached', async () => {
  // Without its table, reading the channels fails, as with a damaged file.
  const rename = (from: string, to: string) =>
    connection.exec(
      `PRAGMA legacy_alter_table = ON; ALTER TABLE ${from} RENAME TO ${to}; PRAGMA legacy_alter_table = OFF`,
    )
  rename('channels', 'lost')
  const page = await program.open('/live')
  await focus(page, 'Retry')
  rename('lost', 'channels')
  await press(page, 'Enter')
  await page.getByText('News 1 HD').first().waitFor()

  connection.run('UPDATE channels SET is_hidden = 1')
  await page.reload()
  await page.getByText('All channels are hidden').waitFor()
  await focus(page, 'All channels')
  await press(page, 'ArrowRight')
  await focus(page, 'Show hidden')
  await press(page, 'Enter')
  await page.getByText('News 1 HD').first().waitFor()

  connection.run('DELETE FROM channels')
  await page.reload()
  await page.getByText('No channels in this playlist').waitFor()
  await focus(page, 'All channels')
  await press(page, 'ArrowRight')
  await focus(page, 'Refresh now')
  await press(page, 'Enter')
  await page.getByText('Refresh failed.').waitFor()

  // The navigation bar of a phone covers the lower end of the page, but not this button.
  const phone = { device: 'phone', viewport: { width: 800, height: 400 }, hasTouch: true, isMobile: true } as const
  const films = await program.open('/vod', phone)
  await films.getByRole('button', { name: 'Refresh', exact: true }).tap()

  connection.run('UPDATE playlists SET deleted_at = 1')
  await page.reload()
  await focus(page, 'Add a playlist')
  await press(page, 'Enter')
  await page.getByRole('heading', { name: 'Playlists', exact: true }).waitFor()
})
