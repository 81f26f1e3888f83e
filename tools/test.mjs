// All that a change must pass. With arguments only these tests run: npm test -- src/core
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { command, ensurePage, runNode, setUp } from './setup.mjs'

await command(async () => {
  const args = process.argv.slice(2)
  // Codes are gathered, not acted on at once, so a failed type check or lint doesn't keep the
  // later steps from running.
  const exitCodes = []

  await setUp({ forTests: true })
  if (args.length === 0) {
    exitCodes.push(await runNode('node_modules/typescript/bin/tsc', ['-p', '.']))
    exitCodes.push(await runNode('node_modules/oxlint/bin/oxlint'))
    exitCodes.push(await runNode('node_modules/oxfmt/bin/oxfmt', ['--check']))
    // A rejection becomes exit code 1 here; otherwise it would end the run before the tests start.
    exitCodes.push(await ensurePage().then(() => 0, tellFailure))
  }

  const folder = mkdtempSync(join(tmpdir(), 'qorvane-test-'))
  const resultFile = join(folder, 'result.json')
  // The JSON goes to a file for `countTests`, while the default reporter still writes to the
  // console.
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${resultFile}`]
  exitCodes.push(await runNode('node_modules/vitest/vitest.mjs', ['run', ...reporters, ...args]))
  const { passed, failed, unsteady } = existsSync(resultFile)
    ? countTests(resultFile)
    : { passed: 0, failed: 0, unsteady: [] }
  rmSync(folder, { recursive: true })
  for (const name of unsteady) console.log(`unsteady, passed at the second try: ${name}`)
  console.log(`${passed} passed, ${failed} failed`)
  // Catches a run that counted nothing, such as one that left no result file, even if Vitest's
  // exit code was 0.
  if (passed + failed === 0) exitCodes.push(1)
  // The earliest failure decides: codes 0, 2, 0, 1 give 2.
  return exitCodes.find((code) => code !== 0) ?? 0
})

function countTests(file) {
  const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(file, 'utf8'))
  // A file that can't be loaded, or whose preparation fails, has no failed tests to count.
  const brokenFiles = testResults.filter(
    ({ status, assertionResults }) => status === 'failed' && !assertionResults.some((test) => test.status === 'failed'),
  )
  // With `retry` set, a test that failed first and then passed keeps its failure messages, which
  // tells it from one that passed at once.
  const unsteady = testResults.flatMap(({ name, assertionResults }) =>
    assertionResults
      .filter(({ status, failureMessages }) => status === 'passed' && failureMessages.length > 0)
      .map(({ fullName }) => `${relative('.', name)}: ${fullName}`),
  )
  // Each broken file counts as one failure: 3 failed tests and 2 such files give 5.
  return { passed: numPassedTests, failed: numFailedTests + brokenFiles.length, unsteady }
}

function tellFailure(error) {
  console.error(error)
  return 1
}
