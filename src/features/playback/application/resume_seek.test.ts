import { beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { ResumeSeek } from './resume_seek.ts'

beforeEach(() => configureLogger({ print: () => {} }))

test.each([
  ['into the film', 600_000, 3_600_000, 600_000],
  ['beyond its end', 4_000_000, 3_600_000, 3_595_000],
  ['in a film of three seconds', 10_000, 3000, 0],
])('%s', async (_, targetMs, durationMs, soughtMs) => {
  const seek = vi.fn(async () => {})
  const resume = new ResumeSeek(seek)
  resume.start(targetMs)
  resume.noteDuration(durationMs)
  expect(seek).not.toHaveBeenCalled()
  resume.sourceOpened()
  resume.noteDuration(durationMs)
  expect(seek.mock.calls).toEqual([[soughtMs]])
  await Promise.resolve()
  resume.notePosition(soughtMs)
  expect(resume.targetMs).toBeNull()
})

test('a failed seek is tried once more; the place is kept until playback reaches it', async () => {
  const seek = vi.fn(() => Promise.reject(new Error('not seekable')))
  const resume = new ResumeSeek(seek)
  resume.start(600_000)
  resume.sourceOpened()
  resume.noteDuration(3_600_000)
  await vi.waitFor(() => expect(seek).toHaveBeenCalledTimes(2))
  await new Promise((resolve) => setImmediate(resolve))
  resume.noteDuration(3_600_001)
  expect(seek).toHaveBeenCalledTimes(2)
  resume.notePosition(1000)
  expect(resume.targetMs).toBe(600_000)
  resume.notePosition(598_000)
  expect(resume.targetMs).toBeNull()
})

test('a seek that the engine has lost while it loaded is repeated once the picture is there', async () => {
  const seek = vi.fn(async () => {})
  const resume = new ResumeSeek(seek)
  resume.start(600_000)
  resume.sourceOpened()
  resume.noteDuration(3_600_000)
  await Promise.resolve()
  resume.notePlaying(0, 3_600_000)
  expect(seek).toHaveBeenCalledTimes(2)
})
