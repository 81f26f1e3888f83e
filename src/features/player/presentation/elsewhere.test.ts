/*
 * Sends what a page plays to a sample receiver or to another program, and checks both ends: what
 * the receiver or program was given, and whether the page's own video runs. The tests share the
 * program, the stream provider and the receiver that the setup below starts, so changes to their
 * database and settings carry over from one test to the next. Each test opens its own page, moves
 * through it with keys as a remote would, and polls until the state it waits for has come.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../../tools/provider/provider.ts'
import { startReceiver, type SampleReceiver } from '../../../../tools/receiver/receiver.ts'
import type { PreferencesService } from '../../../core/settings/preferences.ts'
import { insertMovies } from '../../../database/fixture_rows.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
let provider: SampleProvider
let receiver: SampleReceiver
/** The receiver's own name, since tests that run at the same time find the receiver too. */
const room = `Room ${process.pid}`
/** The first folder in PATH, for stand-ins of other programs. */
let programs: string

prepareTests(async () => {
  const settings = {
    onboarding_completed_v1: true,
    'liveTv.selectedCategory.1': '1',
    'home.ambient_backdrop_mode': 'on',
  }
  ;[program, provider, receiver] = await Promise.all([
    TestProgram.start(settings),
    startProvider(),
    startReceiver({ name: room }),
  ])
  // Lies under the system's temporary folder, so the programs a test writes here don't mix with
  // installed ones.
  programs = await mkdtemp(join(tmpdir(), 'qorvane-players-'))
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  // Needs `program.home`, so the database can be changed only after the program has started.
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  // Gives each channel a stream of its own at the sample provider: the row with id 2 gets a path
  // that ends in `/live/demo/demo/2.ts`.
  connection.run(`UPDATE channels SET stream_url = ? || id || '.ts'`, [`${provider.address}/live/demo/demo/`])
  // The user agent set here must turn up among the arguments of the external player further down.
  connection.run(`UPDATE playlists SET user_agent = 'Kodi', account_max_connections = 1`)
  connection.run('UPDATE channels SET last_watched_at = ? WHERE id = 1', [new Date()])
  const streamUrl = `${provider.address}/movie/demo/demo/1.mkv`
  insertMovies(connection, [{ playlistId: 1, providerStreamId: '1', title: 'First film', streamUrl }])
  connection.close()
  // The account allows one connection, and the provider notices late that a stream has ended.
  provider.faults.set('lateEnd')
  return async () => {
    vi.unstubAllEnvs()
    await Promise.all([program.close(), provider.close(), receiver.close(), rm(programs, { recursive: true })])
  }
})
afterEach(() => program.closePages())

/**
 * Gives the role and name of the last element marked as focused, such as `button "Play"`, which is
 * why callers can look for a role as well as a name.
 */
const focused = (page: Page) => page.locator('[data-focused]').last().ariaSnapshot()
/**
 * Without a video element the comparison is with undefined, so the answer is false, not an error.
 */
const isPlaying = (page: Page) => page.evaluate(() => document.querySelector('video')?.paused === false)

/** Moves the focus to what has this name, and presses OK. From the picture, OK leads to the controls. */
async function press(page: Page, name: string, arrow: 'ArrowRight' | 'ArrowDown' = 'ArrowRight') {
  // Each try reads the focus anew and presses at most one key, so the page can react before the
  // next decision. The arrow must match how the buttons lie: right along the controls, down
  // through a list.
  await expect
    .poll(async () => {
      const now = await focused(page)
      if (now.includes(name)) return true
      await page.keyboard.press(now.includes('button') ? arrow : 'Enter')
      return false
    })
    .toBe(true)
  // Comes after the loop, so the element that was looked for gets OK exactly once.
  await page.keyboard.press('Enter')
}

test('a film goes on in the living room and comes back, on an account for one connection', async () => {
  // The address gives the position in milliseconds, the receiver counts in seconds: 30000 here is
  // the 30 expected below.
  const page = await program.open('/player/vod/1/1?resume=30000')
  await expect.poll(() => isPlaying(page)).toBe(true)
  // Waits for the element to exist, not to be visible, since the button is there only once a
  // receiver has been found and the controls may be hidden by then.
  await page.getByLabel('Cast', { exact: true }).waitFor({ state: 'attached' })
  await press(page, 'Cast')
  await press(page, room, 'ArrowDown')
  await page.getByText(`Casting to ${room}`).waitFor()
  await expect.poll(() => receiver.state).toBe('PLAYING')
  expect(receiver.loads[0]!.currentTime).toBeGreaterThanOrEqual(30)
  // While the receiver plays, the page has a plain backdrop, which costs no drawing.
  const plain = page.locator('html[data-plain-backdrop]')
  await plain.waitFor({ state: 'attached' })
  expect(await page.getByText('Paused').count()).toBe(0)
  await page.getByRole('button', { name: 'Pause' }).waitFor()
  receiver.runOut()
  // `press` would step over this button while it says “Pause”, which it does until the page knows of the end.
  await page.getByRole('button', { name: 'Play' }).waitFor()
  await press(page, 'button "Play"')
  await expect.poll(() => receiver.state).toBe('PLAYING')
  expect(receiver.loads.at(-1)!.currentTime).toBeGreaterThanOrEqual(30)
  await press(page, 'Stop casting')
  await expect.poll(() => isPlaying(page)).toBe(true)
  // Read without polling: when the page plays again, the receiver must already have stopped, as
  // the account allows one connection.
  expect(receiver.state).toBe('IDLE')
  await plain.waitFor({ state: 'detached' })
})

test('“Stop casting” answers at once; a receiver that is silent and plays on can be stopped later', async () => {
  const page = await program.open('/player/1/1')
  await expect.poll(() => isPlaying(page)).toBe(true)
  await press(page, 'Cast')
  await press(page, room, 'ArrowDown')
  await expect.poll(() => receiver.state).toBe('PLAYING')
  receiver.behave('is silent')
  await press(page, 'Stop casting')
  await page.getByText('Stopping…').waitFor()
  await page.getByText(`Lost the connection to ${room}`).waitFor()
  // The page has given up, but the silent receiver never acted on the stop, so it still plays.
  expect(receiver.state).toBe('PLAYING')
  receiver.behave('plays')
  await page.getByRole('heading', { name: `${room} is still playing` }).waitFor()
  await press(page, 'Stop casting')
  await expect.poll(() => receiver.state).toBe('IDLE')
  await expect.poll(() => isPlaying(page)).toBe(true)
})

test('a channel goes on in another program, and nothing of it plays here', async () => {
  // Writes its arguments to `given`, each followed by a space, and then stays open for two
  // seconds. The mode makes the file executable.
  await writeFile(join(programs, 'vlc'), `#!/bin/sh\nprintf '%s ' "$@" > ${programs}/given\nsleep 2\n`, { mode: 0o700 })
  // Fails at once with exit code 3, so the page has to report it and take the picture back.
  await writeFile(join(programs, 'xdg-open'), '#!/bin/sh\nexit 3\n', { mode: 0o700 })
  const page = await program.open('/live')
  await expect.poll(() => focused(page)).toContain('News 1')
  await page.keyboard.press('Enter')
  await expect.poll(() => isPlaying(page)).toBe(true)
  for (const key of ['ArrowRight', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('heading', { name: 'News 1' }).waitFor()

  await press(page, 'Open in external player')
  await press(page, 'System chooser', 'ArrowDown')
  await page.getByText('Couldn’t open System chooser.').waitFor()
  await expect.poll(() => isPlaying(page)).toBe(true)

  await press(page, 'Open in external player')
  await press(page, 'VLC', 'ArrowDown')
  const given = () => readFile(join(programs, 'given'), 'utf8').catch(() => '')
  await expect.poll(given).toContain(`--http-user-agent=Kodi --meta-title=UK | News 1 -- ${program.home}/stream`)
  await expect.poll(() => provider.openStreams).toBe(0)
})

test('what a receiver plays ends when the lock closes, wherever the user is', async () => {
  const lock = (isOn: boolean) =>
    (program.host.services.preferences as PreferencesService).write('parental.lock_enabled_v1', isOn)
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run("UPDATE categories SET name = 'XXX' WHERE name = 'Sport'")
  connection.close()
  // The lock is off while the channel starts, so that closing it later is what ends the cast.
  await lock(false)
  const page = await program.open('/player/1/2')
  await expect.poll(() => isPlaying(page)).toBe(true)
  await press(page, 'Cast')
  await press(page, room, 'ArrowDown')
  await expect.poll(() => receiver.state).toBe('PLAYING')
  // With the player left before the lock closes, the stop can't depend on the player page being
  // open.
  await leavePlayer(page)
  await lock(true)
  await expect.poll(() => receiver.state).toBe('IDLE')
})
