import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serveFolder, takeFolder } from './instance.ts'

test('while somebody else works on the folder, a start after an update waits, and ends no process', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qorvane-instance-'))
  vi.useFakeTimers()
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true)
  onTestFinished(async () => {
    vi.useRealTimers()
    kill.mockRestore()
    await rm(home, { recursive: true })
  })
  // The file of a program that was killed some days ago.
  await writeFile(join(home, 'instance.json'), JSON.stringify({ port: 1, key: 'old', pid: 4711, build: 'old' }))
  const lock = takeFolder(home)!
  const leaving = new AbortController()
  const options = { home, program: '', port: 0, build: 'new', windowClosed: leaving.signal }
  const serving = serveFolder({ ...options, onClosed() {}, onWork() {} }, () => {}, leaving.signal)
  await vi.advanceTimersByTimeAsync(1000)
  leaving.abort()
  await serving
  lock.release()
  expect(kill).not.toHaveBeenCalled()
})
