import { expect, test } from 'vitest'
import { ResumeWatchdog } from './lifecycle.ts'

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
