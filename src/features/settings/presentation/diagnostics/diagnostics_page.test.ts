import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import { picture } from '../../../../../tools/provider/picture.ts'
import { AccessObjects } from '../../../../database/access_objects.ts'
import type { Connection } from '../../../../database/connection.ts'
import type { NewPlaylist } from '../../../../database/schema.ts'
import { focusedText } from '../../../../gallery/browser.ts'
import { prepareTests } from '../../../../host/prepare_tests.ts'
import { TestProgram } from '../../../../host/test_program.ts'
import type { ImagesService } from '../../../../platform/contracts.ts'
import { serveForTest } from '../../../../platform/node/fixture_server.ts'
import { openConnection } from '../../../../platform/node/open_database.ts'

/** The first two playlists have the names of their hosts, as when the user gives none. The first has moved since. */
const playlists: Partial<NewPlaylist>[] = [
  {
    kind: 'xtream',
    name: 'old-host.test',
    host: 'http://tv.one-host.test:8080',
    username: 'anna.one',
    password: 'pw-One$1',
  },
  { name: 'two-host.test', m3uUrl: 'http://two-host.test/get.php?username=benTwo&password=pass%20Two&type=m3u_plus' },
  { m3uUrl: 'https://three-host.test:8443/playlist/carlThree/passThree/m3u_plus?token=tokenThree' },
  { m3uUrl: 'http://doraFour:passFour@four-host.test/tv.m3u' },
  { m3uUrl: 'http://203.0.113.5/tv.m3u', epgUrl: 'https://guide.five-host.test/keyFive/xmltv.php?apikey=otherFive' },
]
const secrets =
  /old-host|one-host|anna|pw-One|two-host|benTwo|pass(?:%20| )Two|three-host|carlThree|passThree|tokenThree|four-host|doraFour|passFour|203\.0|five-host|keyFive|otherFive/gi

const messages = [
  'account anna.one has expired (pw-One$1)',
  'getaddrinfo ENOTFOUND two-host.test',
  'Failed to open https://three-host.test:8443/playlist/carlThree/passThree/m3u_plus?token=tokenThree',
  'redirected to /playlist/carlThree/passThree/7.ts',
  'connect ECONNREFUSED 203.0.113.5:80',
]
const errors = messages.map((msg, i) => ({ ts: new Date(i * 1000).toISOString(), cid: 1, cname: `News ${i}`, msg }))
const failedRefresh = JSON.stringify({ totalMs: 5200, success: false, completedAt: new Date().toISOString() })

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({
    onboarding_completed_v1: true,
    'startup.resumeLastChannel': false,
    'diag.error_log_v1': JSON.stringify(errors),
    'diag.epg_last_refresh_timings_v1': failedRefresh,
  })
  return () => program.close()
})
afterEach(() => program.closePages())

async function changeDatabase(change: (connection: Connection) => void) {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  change(connection)
  connection.close()
}

const focus = (page: Page, text: string) => expect.poll(() => focusedText(page)).toContain(text)

test('the exported bundle tells about five playlists, but no login and no host', async () => {
  const times = { createdAt: new Date(), updatedAt: new Date() }
  await changeDatabase((connection) => {
    const db = new AccessObjects(connection)
    for (const [i, playlist] of playlists.entries())
      db.playlists.insertPlaylist({ name: `List ${i + 1}`, kind: 'm3u_url', userAgent: 'VLC', ...times, ...playlist })
  })
  const documents = join(program.home, 'documents')
  await writeFile(join(documents, 'qorvane-diagnostics-2020-01-01T00-00-00.json'), '{}')
  const page = await program.open('/settings?section=diagnostics')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await focus(page, 'Diagnostics')
  await page.keyboard.press('ArrowRight')
  await focus(page, 'Export diagnostic bundle')
  await page.evaluate(() => (navigator.clipboard.writeText = () => Promise.reject(new Error('refused'))))
  await page.keyboard.press('Enter')
  await page.getByText('but not copied to the clipboard.').waitFor()
  await page.evaluate(() => Reflect.deleteProperty(navigator.clipboard, 'writeText'))
  await page.keyboard.press('Enter')
  await page.getByText('Also copied to the clipboard.').waitFor()

  const files = (await readdir(documents)).filter((name) => name.startsWith('qorvane-diagnostics'))
  expect(files).toEqual([expect.stringMatching(/^qorvane-diagnostics-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d\.json$/)])
  const text = await readFile(join(documents, files[0]!), 'utf8')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(text)
  expect(text.match(secrets)).toBe(null)
  const bundle = JSON.parse(text) as { playlists: object[]; error_log: object[] }
  expect(bundle.error_log).toHaveLength(messages.length)
  expect(bundle.playlists.slice(1)).toMatchObject([
    { host: expect.stringMatching(/^<host \w{8}>$/), username: '<redacted>', password: '<redacted>', m3u_url: null },
    { username: null, m3u_url: expect.stringMatching(/^http:\/\/<host \w{8}>\/<redacted>$/) },
    { m3u_url: expect.stringMatching(/^https:\/\/<host \w{8}>:8443\/<redacted>$/) },
    { m3u_url: expect.stringMatching(/^http:\/\/<host \w{8}>\/<redacted>$/) },
    { name: 'List 5', epg_url: expect.stringMatching(/^https:\/\/<host \w{8}>\/<redacted>$/) },
  ])
})

test('arrows go through a long text and on to the errors, which are cleared after a question', async () => {
  const page = await program.open('/settings?section=diagnostics', {
    viewport: { width: 1280, height: 560 },
    // Makes the page scroll without a motion: where a key leads depends on how far the page has scrolled.
    reducedMotion: 'reduce',
  })
  await focus(page, 'Diagnostics')
  await page.keyboard.press('ArrowRight')
  await focus(page, 'Export diagnostic bundle')
  const stops: string[] = ['Export diagnostic bundle']
  for (let i = 0; i < 20 && stops.at(-1) !== 'Copy all'; i++) {
    await page.keyboard.press('ArrowDown')
    stops.push((await focusedText(page)).split('\n')[0]!)
  }
  expect(stops.filter((stop) => stop === 'Last guide update').length).toBeGreaterThan(1)
  expect(new Set(stops).size).toBe(6)
  await page.evaluate(() => {
    navigator.clipboard.writeText = () =>
      Promise.reject(new DOMException('Write permission denied.', 'NotAllowedError'))
  })
  await page.keyboard.press('Enter')
  await page.getByText('Write permission denied.').waitFor()
  await page.keyboard.press('ArrowDown')
  await focus(page, 'News 0')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('ArrowRight')
  await focus(page, 'Clear')
  for (const answer of ['Cancel', 'Clear']) {
    await page.keyboard.press('Enter')
    await focus(page, 'Cancel')
    if (answer === 'Clear') await page.keyboard.press('ArrowRight')
    await focus(page, answer)
    await page.keyboard.press('Enter')
    await focus(page, answer === 'Clear' ? 'Last guide update' : 'Clear')
  }
  await page.getByText('No playback errors yet').waitFor()
  expect(await readFile(join(program.home, 'preferences.json'), 'utf8')).not.toContain('diag.error_log_v1')
})

test('cleared pictures are fetched from their provider again, and the logos counted anew', async () => {
  const { origin, requests } = await serveForTest((_, response) => response.end(picture(7, 32, 32)))
  await changeDatabase((connection) => connection.run("UPDATE channels SET logo_url = ? || '/' || id", [origin]))
  const page = await program.open('/live')
  await expect.poll(() => requests.length).toBeGreaterThan(5)
  await page.getByRole('button', { name: 'Settings' }).dispatchEvent('click')
  await page.getByRole('button', { name: 'Diagnostics' }).click()
  await page.getByText(/^\d+ logos saved · \d+\.\d KB$/).waitFor()
  const first = requests.splice(0).map(({ url }) => url)
  const clearing = page.getByRole('button', { name: 'Clear image cache' })
  const images = program.host.services.images as ImagesService
  vi.spyOn(images, 'clearImageCache').mockRejectedValueOnce(new Error('the folder is locked'))
  await clearing.click()
  await page.getByText('the folder is locked').waitFor()
  await clearing.click()
  await page.getByText('Image cache cleared').waitFor()
  await page.getByText('No logos saved yet').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => requests.map(({ url }) => url)).toEqual(expect.arrayContaining(first.slice(0, 3)))
})
