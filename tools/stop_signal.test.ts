import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'

test('a program that is told twice to stop still puts its things away', async () => {
  const program = `
    import { stopSignal } from '${new URL('stop_signal.ts', import.meta.url)}'
    setTimeout(() => {}, 60_000)
    const stopping = stopSignal()
    console.log('started')
    await stopping
    console.log('stopping')
    setTimeout(() => process.exit(), 300)`
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(child.stdout, 'data')
  child.kill('SIGINT')
  await once(child.stdout, 'data')
  child.kill('SIGINT')
  expect(await once(child, 'exit')).toEqual([0, null])
})
