import { join } from 'node:path'
import type { Route } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { untilOthersHaveGone } from '../../tools/reachable.ts'
import { AccessObjects } from '../database/access_objects.ts'
import { openConnection } from '../platform/node/open_database.ts'
import type { TableChangesService } from '../platform/contracts.ts'
import { serveForTest } from '../platform/node/fixture_server.ts'
import { prepareTests } from './prepare_tests.ts'
import { TestProgram, testKey } from './test_program.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start()
  return () => program.close()
})
afterEach(() => program.closePages())

const openPage = (options?: Parameters<TestProgram['open']>[1]) => program.open('/live', options)

test('a channel renamed by a worker shows in the open list by itself', async () => {
  const page = await openPage()
  await page.getByText('Sport 2 HD').waitFor()
  const worker = program.host.startWorker(new URL('./rename_channel.fixture.ts', import.meta.url), {
    name: 'Renamed by a worker',
  })
  await expect.poll(() => page.getByText('Renamed by a worker').count()).toBe(1)
  await worker.terminate()
})

test('a covered list costs no query; it comes back with its rows, and then shows what changed', async () => {
  const page = await openPage({ device: 'phone', viewport: { width: 412, height: 892 } })
  await page.getByText('News 1 HD').first().waitFor()
  const received: string[] = []
  page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => received.push(String(payload))))
  await page.reload()
  await page.getByText('News 1 HD').first().waitFor()
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('button', { name: 'PLAYLISTS' }).click()
  await page.getByRole('heading', { name: 'Playlists', exact: true }).waitFor()
  await untilOthersHaveGone(page)

  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const tableChanges = program.host.services.tableChanges as TableChangesService
  const rename = async (name: string) => {
    connection.run('UPDATE playlists SET name = ? WHERE id = 1', [name])
    await tableChanges.tell(['channels', 'playlists'])
    await page.getByText(name, { exact: true }).waitFor()
  }
  // Once this name is drawn, the page in front has taken over, and nobody watches the lists of the covered page.
  await rename('One sample')
  await page.evaluate(() => {
    const { now } = Date
    Date.now = () => now() + 10_000
  })
  received.length = 0
  connection.run("UPDATE channels SET custom_name = 'Changed under cover' WHERE name LIKE '%Cinema 3 HD'")
  // Each of the two changes has to show on the page in front. By then a covered list would have asked for its rows,
  // too.
  for (const name of ['Two samples', 'Sample']) await rename(name)
  connection.close()
  expect(received.some((text) => text.includes('under cover'))).toBe(false)
  await page.goBack()
  await page.getByText('News 1 HD').first().waitFor()
  await page.getByText('Changed under cover').waitFor()
})

test('a page on another port of this machine gets no cookie of ours', async () => {
  const other = await serveForTest((_, response) => response.end())
  const page = await openPage()
  expect(await page.context().cookies()).toHaveLength(1)
  // Visitors who come to 127.0.0.1, as with older addresses, get no cookie there either.
  await page.goto(`http://127.0.0.1:${program.host.port}/live?key=${testKey}`)
  await page.getByText('News 1 HD').first().waitFor()
  for (const host of ['127.0.0.1', 'localhost', 'other.localhost']) await page.goto(`http://${host}:${other.port}`)
  expect(other.requests.map(({ headers }) => headers.cookie)).toEqual(other.requests.map(() => undefined))
  expect(other.requests.length).toBeGreaterThanOrEqual(3)
})

test('the first texts stand in our own font already', async () => {
  const page = await openPage()
  await page.addInitScript(() => {
    const observer = new MutationObserver(() => {
      if (!document.querySelector('#root > *')) return
      observer.disconnect()
      document.documentElement.dataset.hasFont = String(document.fonts.check("1em 'Inter Variable'"))
    })
    observer.observe(document, { childList: true, subtree: true })
  })
  await page.reload()
  await expect.poll(() => page.locator('html').getAttribute('data-has-font')).toBe('true')
})

test('a start purges what was deleted more than a week ago', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const { playlists } = new AccessObjects(connection)
  const addDeleted = (daysAgo: number) => {
    const at = new Date(Date.now() - daysAgo * 24 * 3_600_000)
    const id = playlists.insertPlaylist({
      name: 'Old',
      kind: 'm3u_url',
      userAgent: 'VLC',
      createdAt: at,
      updatedAt: at,
    })
    playlists.softDelete(id, at)
    return id
  }
  const [old, recent] = [addDeleted(8), addDeleted(6)]
  await openPage()
  await expect.poll(() => playlists.selectPlaylistById(old)).toBe(null)
  expect(playlists.selectPlaylistById(recent)).not.toBe(null)
  connection.close()
})

test('the page comes back after its host has died', async () => {
  const page = await openPage()
  await page.locator('[data-focused]').waitFor()
  await page.evaluate(() => Object.assign(globalThis, { before: true }))
  await program.host.close()
  await page.getByText('One moment').waitFor()
  await program.startHostAgain()
  await page.locator('[data-focused]').waitFor()
  expect(await page.evaluate(() => 'before' in globalThis)).toBe(false)
})

test('the page comes back when its host has died before they were connected', async () => {
  const page = await openPage()
  const dieBeforeScript = async (route: Route) => {
    // Not every system finds names that end in ".localhost". Browsers do.
    const url = new URL(route.request().url())
    const headers = { ...route.request().headers(), host: url.host }
    url.hostname = '127.0.0.1'
    const response = await route.fetch({ url: url.href, headers })
    await program.host.close()
    await route.fulfill({ response })
  }
  await page.route('**/assets/index-*.js', dieBeforeScript, { times: 1 })
  await page.reload()
  await page.getByText('One moment').waitFor()
  await program.startHostAgain()
  await page.locator('[data-focused]').waitFor()
})

test('a second page takes over, and the first one can take back', async () => {
  const first = await openPage()
  await first.locator('[data-focused]').waitFor()
  const second = await openPage()
  await second.locator('[data-focused]').waitFor()
  await first.getByText('open in another window').waitFor()
  // Keys no longer reach the covered page, where Back would lead home.
  for (const key of ['Escape', 'Escape', 'Enter']) await first.keyboard.press(key)
  await first.locator('[data-focused]').waitFor()
  expect(new URL(first.url()).pathname).toBe('/live')
  await expect.poll(() => second.getByText('open in another window').count()).toBe(1)
})

for (const { locale, title } of [
  { locale: 'en-GB', title: 'Something went wrong' },
  { locale: 'fr-CA', title: 'Un problème est survenu' },
  { locale: 'es-MX', title: 'Algo ha salido mal' },
  { locale: 'ar-EG', title: 'حدث خطأ ما' },
])
  test(`an error that nobody caught replaces the page, in ${locale}`, async () => {
    const page = await openPage({ locale })
    await page.locator('[data-focused]').waitFor()
    await page.evaluate(
      () =>
        void setTimeout(() => {
          throw new Error('nobody catches this')
        }),
    )
    await page.getByText(title).waitFor()
    expect(await page.locator('[data-focused]').count()).toBe(0)
  })
