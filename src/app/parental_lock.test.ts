import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { seedChannels, seedGuide, seedTitles } from '../../tools/seed.ts'
import type { PreferencesService } from '../core/settings/preferences.ts'
import { prepareTests } from '../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../host/test_program.ts'
import { openConnection } from '../platform/node/open_database.ts'

// Half of the playlist's channels, films and series are called "Cartoon" and stand in "Adult Swim" categories, which
// aren't adult. The others stand in adult categories, and have "Secret" in their names and in the addresses of their
// pictures. Everything is a favourite, was watched and has an archive.
let program: TestProgram
let playlistId = 0
prepareTests(async () => {
  const failures = ['Cartoon 1', 'Secret 2'].map((cname, i) => ({ ts: '2026-03-07', cid: i + 1, cname, msg: 'gone' }))
  program = await TestProgram.start({
    onboarding_completed_v1: true,
    'startup.resumeLastChannel': false,
    'diag.error_log_v1': JSON.stringify(failures),
  })
  const connection = await openConnection(`${program.home}/documents/qorvane.sqlite`, 'write')
  playlistId = seedChannels(connection, 8, { categoryCount: 4 })
  seedTitles(connection, playlistId, 16, 2)
  seedGuide(connection, playlistId)
  connection.exec(`
    UPDATE categories SET name = iif(id % 2, 'Cartoon, Adult Swim', 'XXX Secret'), is_hidden = kind = 'live' AND sort_order > 1;
    UPDATE channels SET id = sort_order + 1;
    UPDATE channels SET is_favorite = 1, last_watched_at = id, name = iif(category_id % 2, 'Cartoon ', 'Secret ') || id;
    UPDATE channels SET name_folded = lower(name), logo_url = 'http://127.0.0.1:9/' || name, custom_number = id;
    UPDATE movies SET is_favorite = 1, title = iif(category_id % 2, 'Cartoon ', 'Secret ') || id;
    UPDATE movies SET name_folded = lower(title), poster_url = 'http://127.0.0.1:9/' || title;
    UPDATE series SET is_favorite = 1, name = iif(category_id % 2, 'Cartoon ', 'Secret ') || id;
    UPDATE series SET name_folded = lower(name), poster_url = 'http://127.0.0.1:9/' || name;
    INSERT INTO watch_progress (playlist_id, kind, content_id, position_ms, duration_ms, last_watched_at)
      SELECT playlist_id, 'movie', id, 1, 2, 0 FROM movies;
    INSERT INTO recordings (playlist_id, channel_name_at_record_time, status, scheduled_start_at, scheduled_end_at,
        source_kind, source_key, category_metadata_known)
      SELECT playlist_id, name, iif(id % 3, 'completed', 'pending'), 4e9, 4e9, 'm3u', stream_url, 1 FROM channels`)
  connection.close()
  return () => program.close()
})

const lock = (isOn: boolean) =>
  (program.host.services.preferences as PreferencesService).write('parental.lock_enabled_v1', isOn)
beforeEach(() => lock(true))
afterEach(() => program.closePages())

const shows = async (page: Page, word: string) => (await page.content()).includes(word)

/** Every screen that lists channels, films or series needs a row here. */
test.each<{ screen: string; location: string; typed?: string }>([
  { screen: 'live TV', location: '/live' },
  { screen: 'films', location: '/vod' },
  { screen: 'series', location: '/series' },
  { screen: 'the guide', location: '/epg-grid' },
  { screen: 'search', location: '/search?focus=1&scope=all', typed: 't' },
  { screen: 'recordings', location: '/recordings' },
  { screen: 'playback errors', location: '/settings?section=diagnostics' },
  { screen: 'hidden categories', location: '/settings/hidden-categories' },
])('$screen: adult categories come and go with the lock', async ({ location, typed = '' }) => {
  const page = await program.open(location)
  if (typed) await page.locator('input[data-focused]').waitFor()
  await page.keyboard.type(typed)
  await expect.poll(() => shows(page, 'Cartoon')).toBe(true)
  expect(await shows(page, 'Secret')).toBe(false)
  await lock(false)
  await expect.poll(() => shows(page, 'Secret')).toBe(true)
  await lock(true)
  await expect.poll(() => shows(page, 'Secret')).toBe(false)
})

test.each([
  { screen: 'home', location: '/home' },
  { screen: 'favourites', location: '/favorites' },
  { screen: 'the channels watched last', location: '/recents' },
  { screen: 'catch-up', location: '/catchup' },
])('$screen: adult categories never show, lock or not', async ({ location }) => {
  await lock(false)
  const page = await program.open(location)
  await expect.poll(() => shows(page, 'Cartoon')).toBe(true)
  expect(await shows(page, 'Secret')).toBe(false)
})

test('zapping passes over adult channels, and their numbers lead nowhere', async () => {
  const page = await program.open(`/player/${playlistId}/1`)
  await expect.poll(() => shows(page, 'Cartoon 1')).toBe(true)
  await page.keyboard.press('PageDown')
  await expect.poll(() => shows(page, 'Cartoon 5')).toBe(true)
  await page.keyboard.type('2')
  await page.getByText('No channel 2').waitFor()
  expect(await shows(page, 'Secret')).toBe(false)
  await lock(false)
  await page.keyboard.type('2')
  await expect.poll(() => shows(page, 'Secret 2')).toBe(true)
})

test.each([
  { what: 'a channel', location: () => `/player/${playlistId}/2` },
  { what: 'a film’s page', location: () => '/vod/9' },
])('$what that is open when the lock closes gives way to home', async ({ location }) => {
  await lock(false)
  const page = await program.open(location())
  await expect.poll(() => shows(page, 'Secret')).toBe(true)
  await lock(true)
  await page.waitForURL('**/home')
  await expect.poll(() => shows(page, 'Secret')).toBe(false)
})

const focus = (page: Page, text: string) => page.locator('[data-focused]').filter({ hasText: text }).first().waitFor()

const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

/** Opens the menu of an adult channel in live TV, by remote. */
async function openChannelMenu(page: Page) {
  // The page opens with the category that was chosen last.
  await page.getByText('All channels').click()
  await focus(page, 'All channels')
  await press(page, 'ArrowRight')
  await focus(page, 'Cartoon 1')
  await press(page, 'ArrowDown')
  await focus(page, 'Secret 2')
  await press(page, 'ContextMenu')
}

const throughMenu = (entry: string) => async (page: Page) => {
  await openChannelMenu(page)
  await page.getByRole('button', { name: entry }).click()
}

/** Every sheet and question that can show something adult needs a row here. */
test.each<{ opens: string | RegExp; location: string; open: (page: Page) => Promise<void> }>([
  { opens: /^Secret/, location: '/live', open: openChannelMenu },
  { opens: 'Rename channel', location: '/live', open: throughMenu('Rename') },
  { opens: 'Set custom number', location: '/live', open: throughMenu('Set custom number') },
  { opens: 'Channel headers', location: '/live', open: throughMenu('Edit channel headers') },
  { opens: 'Test stream', location: '/live', open: throughMenu('Test stream') },
  { opens: 'Open with', location: '/live', open: throughMenu('Play in external player') },
  {
    opens: /Hide.*Secret/,
    location: '/live',
    async open(page) {
      await page.getByText('XXX Secret').click()
      await focus(page, 'XXX Secret')
      await press(page, 'ContextMenu')
    },
  },
  {
    opens: /./,
    location: '/epg-grid',
    async open(page) {
      await page.locator('[data-air=live][data-focused]').waitFor()
      await press(page, 'ArrowDown', 'Enter')
      await page.getByRole('dialog').getByText('Secret 2').waitFor()
    },
  },
  {
    opens: /Secret/,
    location: '/recordings',
    async open(page) {
      await page.getByText('Secret').first().click()
    },
  },
])('$opens at $location closes with the lock', async ({ opens, location, open }) => {
  await lock(false)
  const page = await program.open(location)
  await open(page)
  await page.getByRole('dialog', { name: opens }).waitFor()
  await lock(true)
  await expect.poll(() => shows(page, 'Secret')).toBe(false)
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  // Without a focus the remote would be dead.
  await page.locator('[data-focused]').first().waitFor()
})

test('the lock ends the selection of channels, so that nothing is done to those that it hides', async () => {
  await lock(false)
  const page = await program.open('/live')
  await throughMenu('Edit channels')(page)
  await page.getByRole('button', { name: 'Secret 2', pressed: false }).waitFor()
  await focus(page, 'Secret 2')
  await press(page, 'ContextMenu')
  const bar = page.getByRole('button', { name: 'Select all' })
  await bar.waitFor()
  await lock(true)
  await expect.poll(() => bar.count()).toBe(0)
  await page.locator('[data-focused]').first().waitFor()
})

/** Acts as if another window had covered the program for an hour. */
const leaveForAnHour = (page: Page) =>
  page.evaluate(() => {
    const turn = (state: DocumentVisibilityState) => {
      Object.defineProperty(document, 'visibilityState', { value: state, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }
    const { now } = Date
    turn('hidden')
    Date.now = () => now() + 3_600_000
    turn('visible')
  })

test('a long absence closes the question for a new PIN, though the lock was closed already', async () => {
  const page = await program.open('/settings?section=parental')
  await page.getByRole('button', { name: 'Set parental PIN' }).click()
  const question = page.getByRole('dialog', { name: 'Choose a PIN' })
  await question.waitFor()
  await leaveForAnHour(page)
  await expect.poll(() => question.count()).toBe(0)
})

test('a long absence forgets the words of a search, also on a page that another one covers', async () => {
  const page = await program.open('/search?focus=1')
  const field = page.locator('input')
  await page.locator('input[data-focused]').waitFor()
  await page.keyboard.type('Cartoon')
  await page.getByText('Cartoon 1').first().click()
  await page.waitForURL('**/player/**')
  await leaveForAnHour(page)
  await leavePlayer(page)
  await expect.poll(() => field.inputValue()).toBe('')
})
