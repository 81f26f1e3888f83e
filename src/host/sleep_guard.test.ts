import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SleepGuard } from './sleep_guard.ts'

const minutes = (count: number) => Date.now() + count * 60_000

/**
 * Installs stand-ins for the helper programs. Each notes its name and process number, and then runs until it is ended,
 * or fails.
 */
async function useHelpers(...failing: readonly string[]) {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-awake-'))
  for (const name of ['systemd-inhibit', 'elogind-inhibit', 'gnome-session-inhibit']) {
    const text = `#!/bin/sh\n: > "${folder}/${name}:$$"\n${failing.includes(name) ? 'exit 1' : 'exec cat'}\n`
    await writeFile(join(folder, name), text, { mode: 0o755 })
  }
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubEnv('XDG_CURRENT_DESKTOP', '')
  const guard = new SleepGuard()
  onTestFinished(async () => {
    guard.keepAwakeFor(null)
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })
  const started = async () =>
    (await readdir(folder)).filter((name) => name.includes(':')).map((name) => name.split(':'))
  const awake = async () => (await started()).filter(([, id]) => isRunning(Number(id)))
  return { guard, started, awake }
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0)
  } catch {
    return false
  }
}

test('the machine stays awake from an hour before a recording until there is none', async () => {
  const { guard, started, awake } = await useHelpers()
  guard.keepAwakeFor(minutes(61))
  guard.keepAwakeFor(null)
  guard.keepAwakeFor(minutes(59))
  guard.keepAwakeFor(minutes(-5))
  await vi.waitFor(async () => expect(await awake()).toEqual([['systemd-inhibit', expect.anything()]]))
  guard.keepAwakeFor(minutes(61))
  await vi.waitFor(async () => expect(await awake()).toEqual([]))
  expect(await started()).toHaveLength(1)
})

test('a helper program that fails gives way to the next one, and one that was ended is started again', async () => {
  const { guard, started, awake } = await useHelpers('systemd-inhibit', 'elogind-inhibit')
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  onTestFinished(() => now.mockRestore())
  guard.keepAwakeFor(minutes(0))
  await vi.waitFor(async () => expect(await awake()).toEqual([['gnome-session-inhibit', expect.anything()]]))
  const [[, id]] = (await awake()) as [[string, string]]
  now.mockReturnValue(120_000)
  process.kill(Number(id))
  await vi.waitFor(async () => {
    expect(await awake()).toEqual([['gnome-session-inhibit', expect.not.stringMatching(`^${id}$`)]])
  })
  // The last helper ran too briefly to count as working, and the others fail.
  process.kill(Number((await awake())[0]![1]))
  await vi.waitFor(async () => expect(await awake()).toEqual([]))
  expect(await started()).toHaveLength(6)
})
