import { join } from 'node:path'
import { afterEach, test, vi } from 'vitest'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { serveForTest } from '../../../platform/node/fixture_server.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

// Machines that run tests are busy.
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
