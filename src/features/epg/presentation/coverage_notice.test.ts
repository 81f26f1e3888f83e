import { join } from 'node:path'
import { afterEach, test, vi } from 'vitest'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { serveForTest } from '../../../platform/node/fixture_server.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

// Longer than usual, since machines that run tests are busy.
vi.setConfig({ testTimeout: 60_000 })

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true })
  return () => program.close()
})
afterEach(() => program.closePages())

test('the guide is fetched when the program opens, and one that is too large says so', async () => {
  const { origin } = await serveForTest((_, response) => {
    response.writeHead(200, { 'content-length': 2 ** 28 }).write('<tv>')
  })
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  connection.run('UPDATE playlists SET epg_url = ?', [`${origin}/guide`])
  connection.close()
  const page = await program.open('/epg-grid')
  await page.getByText('This guide is too large: more than 128 MB.').waitFor()
})

test('a source that is added is fetched at once, and its row says how that goes', async () => {
  const time = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString().replace(/\D/g, '').slice(0, 14)
  const answering = Promise.withResolvers<void>()
  const { origin } = await serveForTest((request, response) => {
    if (request.url !== '/good') return response.writeHead(404).end()
    response.write('<tv><channel id="sample.0"><display-name>A</display-name></channel>')
    const programme = `<programme start="${time(-1)}" stop="${time(1)}" channel="sample.0"><title>Found film</title></programme>`
    answering.promise.then(
      () => response.end(`${programme}</tv>`),
      () => {},
    )
  })
  const page = await program.open('/epg-grid')
  await page.getByRole('button', { name: 'Add a guide source' }).click()
  const add = async (path: string) => {
    await page
      .locator('[data-focused]')
      .and(page.getByRole('button', { name: 'Add EPG source' }))
      .waitFor()
    await page.keyboard.press('Enter')
    await page.getByRole('textbox', { name: 'XMLTV URL' }).fill(`${origin}/${path}`)
    await page.getByRole('button', { name: 'Save' }).click()
  }
  await add('good')
  await page.getByText('Fetching the guide…').waitFor()
  // The second source is added while the first is still being fetched.
  await add('bad')
  answering.resolve()
  await page.getByText('EPG download failed (HTTP 404).').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText('Found film').waitFor()
})
