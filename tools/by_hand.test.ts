import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'

const run = (program: string, ...args: string[]) =>
  new Promise<{ code: unknown; said: string }>((resolve) => {
    const path = fileURLToPath(new URL(program, import.meta.url))
    execFile(process.execPath, [path, ...args], (error, _, said) => resolve({ code: error?.code, said }))
  })

test.each(['provider/main.ts', 'portal/main.ts'])('%s says that its port is taken', async (program) => {
  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  onTestFinished(() => void other.close())
  const { port } = other.address() as AddressInfo
  const { code, said } = await run(program, '--port', String(port))
  expect([code, said]).toEqual([1, expect.stringMatching(`^Port ${port} is taken by another program\\. .*\n$`)])
})

test('the benchmark names its rows to who asks for an unknown one', async () => {
  const { code, said } = await run('bench/main.ts', 'guide', 'nonsense')
  expect([code, said]).toEqual([1, expect.stringMatching(/"nonsense".*\n(?: {2}.+\n)+$/)])
})
