import { afterEach, expect, test, vi } from 'vitest'
import { Container } from '../core/state/container.ts'
import { adultContentUnlocked } from '../features/library/application/adult_content.ts'
import { inPipMode, platform } from '../platform/services.ts'
import { ResumeWatchdog, watchPageLifecycle } from './lifecycle.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  ['after 300 seconds', [0, 300_000], false],
  ['after more', [0, 300_001], true],
  ['when the clock was set back', [5000, 4000], true],
  ['when the page was hidden twice before it came back', [0, 200_000, 301_000], true],
])('locked again %s: %j → %s', (_, times, expected) => {
  let isLocked = false
  const watchdog = new ResumeWatchdog(() => (isLocked = true))
  watchdog.resumed(0)
  for (const time of times.slice(0, -1)) watchdog.paused(time)
  watchdog.resumed(times.at(-1)!)
  watchdog.resumed(10_000_000)
  expect(isLocked).toBe(expected)
})

test('picture-in-picture counts as watched, as long as it is open', () => {
  vi.useFakeTimers()
  const page = Object.assign(new EventTarget(), { visibilityState: 'visible' })
  vi.stubGlobal('document', page)
  const c = new Container().override(platform, () => ({ networkHealth: { suspendProbes: async () => {} } }) as never)
  const stop = watchPageLifecycle(c, { stop() {}, start() {} } as never)
  const show = (visibilityState: DocumentVisibilityState) => {
    page.visibilityState = visibilityState
    page.dispatchEvent(new Event('visibilitychange'))
  }
  c.set(adultContentUnlocked, true)
  c.set(inPipMode, true)
  show('hidden')
  vi.advanceTimersByTime(3_600_000)
  show('visible')
  expect(c.read(adultContentUnlocked)).toBe(true)
  show('hidden')
  c.set(inPipMode, false)
  vi.advanceTimersByTime(3_600_000)
  show('visible')
  expect(c.read(adultContentUnlocked)).toBe(false)
  stop()
})

test('a night in standby locks, though the page was in sight and its timers stood still', () => {
  vi.useFakeTimers()
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  const c = new Container()
  const stop = watchPageLifecycle(c, { stop() {}, start() {} } as never)
  c.set(adultContentUnlocked, true)
  vi.advanceTimersByTime(3_600_000)
  expect(c.read(adultContentUnlocked)).toBe(true)
  vi.setSystemTime(Date.now() + 9 * 3_600_000)
  vi.advanceTimersByTime(1000)
  expect(c.read(adultContentUnlocked)).toBe(false)
  stop()
})
