import { mkdir, readFile, rename, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { seedChannels } from '../../../../tools/seed.ts'
import type { PreferencesService } from '../../../core/settings/preferences.ts'
import { AccessObjects } from '../../../database/access_objects.ts'
import { focusedText } from '../../../gallery/browser.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({
    onboarding_completed_v1: true,
    'startup.resumeLastChannel': false,
    // This playlist has been deleted.
    'playlist.default': 99,
  })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run("UPDATE playlists SET name = 'Home'")
  const second = seedChannels(connection, 100)
  new AccessObjects(connection).playlists.updatePlaylist(second, {
    name: 'Holiday',
    activeEpgRevision: 1,
    epgRefreshInterval: 9 * 3_600_000,
  })
  connection.run("INSERT INTO epg_channels (id, playlist_id, provider_channel_id) VALUES (1, ?, 'a')", [second])
  connection.run(
    `INSERT INTO epg_programs (playlist_id, epg_channel_id, provider_channel_id, title, start, stop, revision)
     SELECT playlist_id, 1, provider_stream_id, 'News', 0, 1, 1 FROM channels WHERE playlist_id = ? AND sort_order < 49`,
    [second],
  )
  connection.close()
  return () => program.close()
})
afterEach(async () => {
  await program.closePages()
  const preferences = program.host.services.preferences as PreferencesService
  for (const key of ['i18n.language', 'theme.mode']) await preferences.remove(key)
})

async function press(page: Page, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key)
}

const focus = (page: Page, text: string) => expect.poll(() => focusedText(page)).toContain(text)
const root = (page: Page) => page.locator('html')

test('by remote: what is changed takes effect at once, and is kept', async () => {
  const page = await program.open('/settings?section=Playback')
  await focus(page, 'Appearance')
  await press(page, 'ArrowRight')
  await focus(page, 'Theme')
  await press(page, 'Enter')
  await focus(page, 'Apple Dark')
  await press(page, 'Escape')
  await focus(page, 'Theme')
  await press(page, 'ArrowRight')
  await focus(page, 'Apple Dark')
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter')
  await expect.poll(() => root(page).getAttribute('data-theme')).toBe('light')

  await press(page, 'ArrowLeft', 'ArrowLeft', 'ArrowDown')
  await focus(page, 'Language')
  await press(page, 'ArrowRight', 'Enter')
  await focus(page, 'System')
  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter')
  await expect.poll(() => root(page).getAttribute('dir')).toBe('rtl')

  // In Arabic, Left leads from the sections to the rows, and raises a number.
  await focus(page, 'لغة التطبيق')
  await press(page, 'ArrowRight', 'ArrowDown', 'ArrowDown', 'ArrowLeft', 'ArrowDown', 'ArrowDown', 'ArrowDown')
  await focus(page, '8 ث')
  for (let i = 0; i < 14; i++) await press(page, 'ArrowLeft')
  await focus(page, '20 ث')
  const kept = () => readFile(join(program.home, 'preferences.json'), 'utf8')
  // The number was 19 on the way up too, so the test waits for 20 before it goes back.
  await expect.poll(kept).toContain('"playback.buffer_size_seconds": 20')
  await press(page, 'ArrowRight')
  await focus(page, '19 ث')
  await expect.poll(kept).toContain('"playback.buffer_size_seconds": 19')
  // Closes all pages before the host restarts. An open page would connect to the new host, which then shuts out the
  // page opened below: it serves one page at a time.
  await program.closePages()
  await program.host.close()
  await program.startHostAgain()
  const after = await program.open('/settings?section=playback')
  await expect.poll(() => after.getByText('19 ث', { exact: true }).isVisible()).toBe(true)
  expect([await root(after).getAttribute('data-theme'), await root(after).getAttribute('dir')]).toEqual([
    'light',
    'rtl',
  ])
})

test('on an upright tablet the names of the sections are whole, also in large letters', async () => {
  await (program.host.services.preferences as PreferencesService).write('i18n.language', 'es')
  const page = await program.open('/settings', { device: 'phone', viewport: { width: 800, height: 1280 } })
  const cdp = await page.context().newCDPSession(page)
  await cdp.send('Page.setFontSizes', { fontSizes: { standard: 23 } })
  await page.reload()
  const names = ['Apariencia', 'Reproducción', 'Diagnóstico']
  const isWhole = (name: string) =>
    page
      .getByRole('button', { name, exact: true })
      .getByText(name)
      .evaluate((text) => text.scrollWidth <= text.clientWidth)
  expect(await Promise.all(names.map(isWhole))).toEqual([true, true, true])
})

test('on a phone: another default playlist, its guide, and a change that can’t be kept', async () => {
  const page = await program.open('/settings', {
    device: 'phone',
    viewport: { width: 400, height: 800 },
    hasTouch: true,
  })
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).last().tap()
  await tap('Playlists')
  await expect.poll(() => page.getByText('First playlist').isVisible()).toBe(true)
  await tap('Default playlist')
  await page.getByRole('button', { name: 'First playlist' }).waitFor()
  expect(await page.locator('[aria-pressed=true]').count()).toBe(0)
  await tap('Holiday')
  await tap('Back')
  await tap('EPG')
  for (const text of ['49 of 100 channels have guide data.', '49%', 'Every 6 hours'])
    await page.getByText(text, { exact: true }).waitFor()
  await page.getByText('Adding your own XMLTV source').waitFor()

  await tap('Back')
  await tap('Playback')
  const file = join(program.home, 'preferences.json')
  await rename(file, `${file}.away`)
  await mkdir(file) // no file can replace a directory
  await page.getByRole('button', { name: '11s' }).tap()
  await page.getByText("Couldn't save that setting. Try again.").waitFor()
  await page.getByText('10s', { exact: true }).waitFor()
  await rmdir(file)
  await rename(`${file}.away`, file)
})
