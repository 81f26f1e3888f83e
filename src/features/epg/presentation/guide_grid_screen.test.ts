import type { Page } from 'playwright-core'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { seedGuide } from '../../../../tools/seed.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const [[playlistId]] = connection.values('SELECT max(id) FROM playlists') as [[number]]
  seedGuide(connection, playlistId, { daysBack: 1, daysAhead: 3 })
  connection.run("DELETE FROM epg_programs WHERE provider_channel_id = 'sample.3'")
  const ids = connection.values('SELECT provider_stream_id FROM channels WHERE playlist_id = ? ORDER BY id', [
    playlistId,
  ])
  // The fifth channel has one programme a day. The sixth has none for a day after the one that is on.
  connection.run(
    `DELETE FROM epg_programs WHERE provider_channel_id = ?1 AND id NOT IN
       (SELECT min(id) FROM epg_programs WHERE provider_channel_id = ?1 GROUP BY start / 86400)`,
    ids[4],
  )
  connection.run(
    `UPDATE epg_programs SET start = start / 86400 * 86400, stop = start / 86400 * 86400 + 86400
     WHERE provider_channel_id = ?`,
    ids[4],
  )
  const now = Math.floor(Date.now() / 1000)
  connection.run('DELETE FROM epg_programs WHERE provider_channel_id = ? AND start BETWEEN ? AND ?', [
    ...ids[5]!,
    now,
    now + 86400,
  ])
  // Earlier versions stored the age that a programme is for in place of its score.
  connection.run("UPDATE epg_programs SET description = ?, rating = iif(start < ?, '7/10', '12')", [
    'A keeper finds a letter. '.repeat(200),
    now,
  ])
  connection.close()
  return () => program.close()
})
afterEach(() => program.closePages())

const focused = (page: Page) => page.locator('[data-focused]')
/** The focused programme's number in its channel's day: "News 3.57" is the 57th. */
async function numberFocused(page: Page, channel: number) {
  await focused(page)
    .and(page.locator(`[aria-label*=" ${channel}."]`))
    .waitFor()
  return Number((await focused(page).getAttribute('aria-label'))!.split('.')[1])
}

test('by remote: from what is on now through the days, to a past programme and back to its row', async () => {
  const page = await program.open('/epg-grid?channel=3')
  const onAir = await numberFocused(page, 3)
  expect(await focused(page).getAttribute('data-air')).toBe('live')

  // Moves the focus so far to the right that the guide turns to later hours.
  const shown = page.getByRole('button', { name: /^Day/ }).locator('xpath=following-sibling::div[1]')
  const before = await shown.textContent()
  for (let i = 1; i <= 20; i++) {
    await page.keyboard.press('ArrowRight')
    await expect.poll(() => numberFocused(page, 3)).toBe(onAir + i)
  }
  await expect.poll(() => shown.textContent()).not.toBe(before)
  for (let i = 19; i >= -4; i--) {
    await page.keyboard.press('ArrowLeft')
    await expect.poll(() => numberFocused(page, 3)).toBe(onAir + i)
  }

  await page.keyboard.press('Enter')
  await focused(page)
    .and(page.getByRole('button', { name: 'Catch up' }))
    .waitFor()
  const sheet = page.locator('[data-place=top]')
  await sheet.getByText('7/10').waitFor()
  await page.keyboard.press('Enter')
  await page.waitForURL(/\/player\/\d+\/3\?catchup=/)
  await leavePlayer(page)
  await expect.poll(() => numberFocused(page, 3)).toBe(onAir - 4)

  // "Now" stands above all rows, and Menu leads there from each.
  const now = focused(page).and(page.getByRole('button', { name: 'Jump to now' }))
  await page.keyboard.press('ContextMenu')
  await now.waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => numberFocused(page, 3)).toBe(onAir)
  await page.keyboard.press('ArrowUp')
  await numberFocused(page, 2)
  await page.keyboard.press('ArrowUp')
  await numberFocused(page, 1)
  await page.keyboard.press('ArrowUp')
  await now.waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => focused(page).getAttribute('data-air')).toBe('live')

  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  const schedule = focused(page).and(page.getByRole('button', { name: 'Schedule' }))
  await schedule.waitFor()

  // The previous sheet may still be closing.
  const plot = sheet.getByText('A keeper finds a letter.')
  await plot.waitFor()
  expect(await sheet.getByText('12', { exact: true }).count()).toBe(0)
  const scrolled = () => plot.evaluate((text) => text.parentElement!.parentElement!.scrollTop)
  await page.keyboard.press('ArrowDown')
  await expect.poll(scrolled).toBeGreaterThan(100)
  await schedule.waitFor()
  await page.keyboard.press('ArrowUp')
  await expect.poll(scrolled).toBe(0)
  await page.keyboard.press('ArrowUp')
  await focused(page)
    .and(page.getByRole('button', { name: 'Close' }))
    .waitFor()
})

for (const { channel, kind } of [
  { channel: 5, kind: "a whole day's programme" },
  { channel: 6, kind: 'a day without any' },
]) {
  test(`each press passes ${kind}, and Left undoes Right`, async () => {
    const page = await program.open(`/epg-grid?channel=${channel}`)
    const seen = [await numberFocused(page, channel)]
    const press = async (key: string, isNext: (number: number) => boolean) => {
      await page.keyboard.press(key)
      await expect.poll(async () => isNext(await numberFocused(page, channel))).toBe(true)
      return numberFocused(page, channel)
    }
    seen.push(await press('ArrowRight', (number) => number > seen.at(-1)!))
    await press('ArrowLeft', (number) => number === seen[0])
    await press('ArrowRight', (number) => number === seen[1])
  })
}

test('the guide stays when its list ends before the row in use, and when a sheet can’t be drawn', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run('DELETE FROM epg_programs WHERE CAST(substr(provider_channel_id, 8) AS INTEGER) >= 1000')
  connection.run("UPDATE epg_programs SET description = ? WHERE provider_channel_id = 'sample.999'", [Buffer.from('?')])
  connection.close()
  const page = await program.open('/epg-grid?channel=1500')
  const failures: string[] = []
  page.on('console', (message) => {
    if (/failed:|uncaught/.test(message.text())) failures.push(message.text())
  })
  const focusOn = (name: RegExp) => focused(page).and(page.getByRole('button', { name })).waitFor()
  await focusOn(/ 1500 /)
  await page.keyboard.press('ContextMenu')
  await focusOn(/^Jump to now/)
  await page.keyboard.press('ArrowRight')
  await focusOn(/^Show only channels/)
  await page.keyboard.press('Enter')
  const last = page.locator('[role=listitem][aria-posinset="999"] [data-air=live]')
  await last.waitFor()
  expect(failures).toEqual([])

  await last.click()
  await page.getByRole('status').getByText('Something went wrong.').waitFor()
  await focusOn(/ 1000\./)
  expect(failures.length).toBe(1)
})

test('by touch in Arabic: time runs from right to left, and the guide goes on under the finger without a jump', async () => {
  const page = await program.open('/epg-grid?channel=3', {
    device: 'phone',
    locale: 'ar',
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    // Without this, the page still grows while the places are measured.
    reducedMotion: 'reduce',
  })
  const cells = page.locator('[data-air]')
  await cells.first().waitFor()
  /** How far each programme of the first channel lies from the right edge. */
  const places = async (): Promise<Map<string, number>> =>
    new Map(
      await cells.evaluateAll((all) =>
        all.map((cell): [string, number] => [cell.ariaLabel!, innerWidth - cell.getBoundingClientRect().right]),
      ),
    )
  const before = [...(await places())].filter(([name]) => name.includes(' 1.'))
  expect(before.map(([, place]) => place)).toEqual(before.map(([, place]) => place).toSorted((a, b) => a - b))

  const [last, place] = before.at(-1)!
  await page.getByRole('list').evaluate((list) => (list.scrollLeft -= 500))
  const next = last.replace(/\d+$/, (number) => String(Number(number) + 2)).replace(/^\S+/, '')
  await page.locator(`[data-air][aria-label$="${next}"]`).waitFor()
  expect((await places()).get(last)).toBeCloseTo(place - 500, 0)

  // A minute is twice as wide on a turned phone, and what was in view stays there.
  await page.setViewportSize({ width: 844, height: 390 })
  await page.locator('[data-arrangement=low]').waitFor()
  await expect.poll(async () => (await places()).get(last)).toBeGreaterThan(0)
  expect((await places()).get(last)).toBeLessThan(844)
  // The first row stands whole below the times.
  expect(await page.getByRole('list').evaluate((list) => list.scrollTop)).toBe(0)

  await page.getByRole('button', { name: 'إغلاق الدليل' }).tap()
  await page.waitForURL('**/live')
})

test('by touch: a programme opens as soon as it is drawn', async () => {
  const viewport = { width: 390, height: 844 }
  const page = await program.open('/epg-grid?channel=3', { device: 'phone', viewport, hasTouch: true })
  await page.locator('[data-air]').first().waitFor()
  const name = await page.getByRole('list').evaluate(async (list) => {
    const tiles = () => [...list.querySelectorAll<HTMLElement>('[data-air]')]
    const known = new Set(tiles().map(({ ariaLabel }) => ariaLabel))
    for (let newcomer; ; await new Promise(requestAnimationFrame)) {
      newcomer = tiles().find(({ ariaLabel }) => !known.has(ariaLabel))
      newcomer?.click()
      if (newcomer) return newcomer.ariaLabel!
      list.scrollLeft += 50
    }
  })
  await page.getByRole('dialog').getByRole('heading', { name }).waitFor()
})

test('on a tablet, the title of a programme that began out of view stands beside its channel', async () => {
  const viewport = { width: 1024, height: 768 }
  const page = await program.open('/epg-grid?channel=5', { device: 'phone', viewport, hasTouch: true })
  const number = (await page.getByText('005').boundingBox())!
  const titleOf = async (programme: string) => (await page.locator(`${programme} > :first-child`).boundingBox())!
  expect((await titleOf('[data-air=live][aria-label*=" 5."]')).x).toBeGreaterThan(number.x + number.width)

  // Scrolls until the start of a later programme is out of view.
  const later = await page.locator('[data-air=future]').evaluateAll((programmes) => {
    const long = programmes.find((programme) => programme.clientWidth > 400)!
    long.closest('[role=list]')!.scrollLeft += long.getBoundingClientRect().left
    return long.ariaLabel
  })
  await expect.poll(async () => (await titleOf(`[aria-label="${later}"]`)).x).toBeGreaterThan(number.x + number.width)
})

test('on a phone on its side, the time of a programme that began out of view stands beside its title', async () => {
  const viewport = { width: 844, height: 390 }
  const page = await program.open('/epg-grid?channel=5', { device: 'phone', viewport, hasTouch: true })
  const programme = page.locator('[data-air=live][aria-label*=" 5."]')
  const title = (await programme.locator('> :first-child').boundingBox())!
  const time = (await programme.locator('bdi').boundingBox({ timeout: 5000 }))!
  expect(time.x).toBeGreaterThan(title.x + title.width)
})

test.each([
  { screen: 'television', options: {} },
  { screen: 'tablet', options: { device: 'phone', viewport: { width: 768, height: 1024 } } },
] as const)('with larger text on a $screen, a channel’s name and number stay in their row', async ({ options }) => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const name = 'International Documentaries'
  connection.run('UPDATE channels SET custom_name = ?, custom_number = 7 WHERE id = 7', [name])
  connection.close()
  const page = await program.open('/epg-grid?channel=7', { reducedMotion: 'reduce', ...options })
  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Page.setFontSizes', { fontSizes: { standard: 23 } })
  await page.reload()
  const tile = page.getByRole('button', { name, exact: true })
  const row = (await tile.boundingBox())!
  const top = (await tile.getByText(name).boundingBox())!
  const number = (await tile.getByText('007').boundingBox())!
  expect(top.y).toBeGreaterThanOrEqual(row.y)
  expect(number.y + number.height).toBeLessThanOrEqual(row.y + row.height)
})
