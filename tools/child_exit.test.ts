import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'

test('a child that outlives the terminal is left alone, though npm has ended with it', async () => {
  const child = `
    process.on('SIGHUP', () => setTimeout(() => process.stdout.write('recorded', () => process.exit()), 1500))
    setTimeout(() => {}, 60_000)
    process.stdout.write('.')`
  const program = `
    import { spawn } from 'node:child_process'
    import { exitCodeOf } from '${new URL('child_exit.mjs', import.meta.url)}'
    await exitCodeOf(spawn(process.execPath, ['--eval', process.argv[1]], { stdio: 'inherit' }))`
  // Runs the program through a shell, as npm does, in a group that can get the signal of a closing terminal.
  const npm = spawn(
    'sh',
    ['-c', '"$@"; true', 'sh', process.execPath, '--input-type=module', '--eval', program, child],
    {
      detached: true,
      env: { ...process.env, npm_lifecycle_event: 'start' },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  )
  const said = text(npm.stdout)
  await once(npm.stdout, 'data')
  process.kill(-npm.pid!, 'SIGHUP')
  expect(await said).toContain('recorded')
})

test('a program ends, too, when its child could not start', async () => {
  const program = `
    import { spawn } from 'node:child_process'
    import { exitCodeOf } from '${new URL('child_exit.mjs', import.meta.url)}'
    await exitCodeOf(spawn('/none')).catch(() => process.exitCode = 3)`
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: 'inherit',
    timeout: 20_000,
  })
  expect(await once(child, 'exit')).toEqual([3, null])
})
