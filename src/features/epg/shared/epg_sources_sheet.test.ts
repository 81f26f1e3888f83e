import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { AccessObjects } from '../../../database/access_objects.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'
import { writeSourceError } from '../application/source_errors.ts'
import { EpgFetchException } from '../data/epg_exceptions.ts'

// Longer than usual, since machines that run tests are busy.
vi.setConfig({ testTimeout: 60_000 })

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ 'epg.refreshInterval': 'off' })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const { playlists, epgSources } = new AccessObjects(connection)
  const now = new Date()
  const id = playlists.insertPlaylist({ name: 'Mine', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now })
  epgSources.addSource(id, 'http://one/guide?password=secret')
  epgSources.addSource(id, `http://two/${'a-long-path/'.repeat(20)}guide`)
  const failed = epgSources.addSource(id, 'http://three/guide')
  epgSources.markRefreshed(failed, writeSourceError(new EpgFetchException('refused', { status: 503 })))
  connection.close()
  return () => program.close()
})
afterEach(() => program.closePages())

async function openSheet(page: Page) {
  await page.getByText('Mine').click()
  await page.getByRole('button', { name: 'EPG sources' }).click()
  await page.getByText('http://one/guide?password=<redacted>').waitFor()
  await page.getByRole('heading', { name: 'Mine' }).waitFor({ state: 'detached' })
}

/** Makes the database refuse to delete sources, until the returned function is called. */
async function refuseDeletions() {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.exec(`CREATE TRIGGER refuse BEFORE DELETE ON epg_sources BEGIN SELECT RAISE(ABORT, 'no'); END`)
  return () => {
    connection.exec('DROP TRIGGER refuse')
    connection.close()
  }
}

test('a finger moves a source, however high the others are, and not the sheet', async () => {
  const page = await program.open('/playlists', { device: 'phone', viewport: { width: 400, height: 1200 } })
  await openSheet(page)
  const place = async (name: string) => {
    const title = page.getByText(name, { exact: true })
    await title.hover() // waits until the sheet is at rest
    return (await title.boundingBox())!
  }
  const [{ x, y: from }, { y: to }] = [await place('one'), await place('three')]
  await page.mouse.move(x - 30, from + 20)
  await page.mouse.down()
  await page.mouse.move(x - 30, to - 40, { steps: 50 })
  await page.mouse.up()
  await expect.poll(() => page.getByText(/^(one|two|three)$/).allInnerTexts()).toEqual(['two', 'one', 'three'])
})

test('what went wrong is told: with a source, with the same one again, and with a change that the database refuses', async () => {
  const page = await program.open('/playlists')
  await openSheet(page)
  await page.getByText('EPG download failed (HTTP 503).').waitFor()
  await page.getByRole('button', { name: 'Add EPG source' }).click()
  await page.getByLabel('XMLTV URL').fill('one/guide?password=secret ')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('This source is already in the list.').waitFor()

  onTestFinished(await refuseDeletions())
  await page.getByRole('button', { name: 'Delete three' }).click()
  await page.getByText('Storage error.').waitFor()
  expect(await page.getByText('three', { exact: true }).count()).toBe(1)
})

test('who refreshes a guide that is being refreshed in the background hears so', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.exec('UPDATE playlists SET epg_refresh_started_at = unixepoch()')
  onTestFinished(() => {
    connection.exec('UPDATE playlists SET epg_refresh_started_at = NULL')
    connection.close()
  })
  const page = await program.open('/playlists')
  await page.getByText('Mine').click()
  await page.getByRole('button', { name: 'Refresh EPG' }).click()
  await page.getByText('already being refreshed').waitFor()
})

test('by remote a source moves up until it is the first, and stays switched on', async () => {
  const page = await program.open('/playlists')
  await openSheet(page)
  const focus = (name: string) =>
    page
      .locator('[data-focused]')
      .and(page.getByRole('button', { name, exact: true }))
      .waitFor()
  const titles = page.getByText(/^(one|two|three)$/)
  const [first, second, last] = (await titles.allInnerTexts()) as [string, string, string]
  for (const [key, next] of [
    ['ArrowUp', `Use ${first}`],
    ['ArrowDown', `Use ${second}`],
    ['ArrowDown', `Use ${last}`],
    ['ArrowLeft', `Move ${last} up`],
  ] as const) {
    await page.keyboard.press(key)
    await focus(next)
  }
  for (const [place, next] of [
    [1, `Move ${last} up`],
    [0, `Use ${last}`],
  ] as const) {
    await page.keyboard.press('Enter')
    await expect.poll(async () => (await titles.allInnerTexts()).indexOf(last)).toBe(place)
    await focus(next)
  }
  expect(await page.getByRole('button', { name: `Use ${last}` }).getAttribute('aria-pressed')).toBe('true')
})

test('the focus stays with the sources when one is deleted, and then goes to the way to add one', async () => {
  const page = await program.open('/playlists')
  await openSheet(page)
  const focused = page.locator('[data-focused]')
  const deleteFocused = async (next: string | RegExp) => {
    await page.keyboard.press('ArrowRight')
    await focused.and(page.getByRole('button', { name: /^Delete/ })).waitFor()
    await page.keyboard.press('Enter')
    await focused.and(page.getByRole('button', { name: next })).waitFor()
  }
  await page.keyboard.press('ArrowUp')
  // The first source can't be deleted at first. So it is the one that is left when the others have gone.
  const allowDeletions = await refuseDeletions()
  await deleteFocused(/^Use/)
  await page.getByText('Storage error.').waitFor().finally(allowDeletions)
  for (const next of [/^Use/, /^Use/, 'Add EPG source']) await deleteFocused(next)
  await page.getByText('No EPG sources yet').waitFor()
})
