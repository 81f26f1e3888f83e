import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'

const run = (program: string, ...args: string[]) => runWith({}, program, ...args)

const runWith = (env: NodeJS.ProcessEnv, program: string, ...args: string[]) =>
  new Promise<{ code: unknown; said: string }>((resolve) => {
    const path = fileURLToPath(new URL(program, import.meta.url))
    execFile(process.execPath, [path, ...args], { env: { ...process.env, ...env } }, (error, _, said) =>
      resolve({ code: error?.code, said }),
    )
  })

test.each(['provider/main.ts', 'portal/main.ts', 'gallery.ts'])('%s says that its port is taken', async (program) => {
  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  onTestFinished(() => void other.close())
  const { port } = other.address() as AddressInfo
  const { code, said } = await run(program, '--port', String(port))
  expect([code, said]).toEqual([1, expect.stringMatching(`^Port ${port} is taken by another program\\. .*\n$`)])
})

test.each([
  ['player.ts --port abc', {}, '--port takes a number from 0 to 65535, not "abc".'],
  ['gallery.ts --prot 1', {}, "Unknown option '--prot'"],
  // Without a check, `--channels many` would delete the channels of the last run and add none.
  ['seed.ts --channels many', {}, '--channels takes a whole number, not "many".'],
  [
    'bench/main.ts start:',
    { QORVANE_CHROMIUM: '/none' },
    'Pages are measured in a Chromium, and there is none at /none.',
  ],
  ['seed.ts', { QORVANE_HOME: '/dev/null/home' }, "Qorvane can't write to /dev/null/home (ENOTDIR)."],
  [
    '../src/host/launcher/main.ts',
    { QORVANE_HOME: '/dev/null/home' },
    "Qorvane can't write to /dev/null/home (ENOTDIR).",
  ],
])('%s with %o says what is wrong in a sentence', async (command, env, sentence) => {
  const [program, ...args] = command.split(' ')
  const { code, said } = await runWith(env, program!, ...args)
  expect([code, said.split('\n')]).toEqual([1, [expect.stringContaining(sentence), '']])
})

test('the benchmark names its rows to whoever asks for an unknown one', async () => {
  const { code, said } = await run('bench/main.ts', 'guide', 'nonsense')
  expect([code, said]).toEqual([1, expect.stringMatching(/"nonsense".*\n(?: {2}.+\n)+$/)])
})
