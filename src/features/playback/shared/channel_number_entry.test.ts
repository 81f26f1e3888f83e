/*
 * Tests how `ChannelNumberEntry` times its steps, with a fake clock that moves only when a test
 * advances it. Each test types digits, then checks which numbers were asked for and what would be
 * on the screen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ChannelNumberEntry } from './channel_number_entry.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Only channel 12 exists. */
function entry() {
  const asked: number[] = []
  // `push` returns the new length, which is above 0, so this notes the number and then answers
  // whether it is 12.
  return { asked, entry: new ChannelNumberEntry((number) => asked.push(number) > 0 && number === 12) }
}

test('a number counts 1.5 s after its last digit, and one that no channel has is shown for as long', async () => {
  const { asked, entry: typed } = entry()
  typed.type('1')
  await vi.advanceTimersByTimeAsync(1400)
  // Starts the wait anew: 2899 ms after the first digit, nothing has been asked yet.
  typed.type('2')
  await vi.advanceTimersByTimeAsync(1499)
  expect(asked).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect([asked, typed.state]).toEqual([[12], null])

  // The sixth digit is dropped, as a number has at most five.
  for (const digit of '042999') typed.type(digit)
  expect(typed.state).toEqual({ digits: '04299', isMissing: false })
  await vi.advanceTimersByTimeAsync(1500)
  expect(typed.state).toEqual({ digits: '04299', isMissing: true })
  await vi.advanceTimersByTimeAsync(1500)
  expect(typed.state).toBeNull()
  expect(asked).toEqual([12, 4299])
})

test('OK needn’t wait, and a new digit takes the place of a number that no channel has', async () => {
  const { asked, entry: typed } = entry()
  typed.type('7')
  typed.commit()
  // Moves no time, but lets the promise with the answer settle, as `commit` shows a missing number
  // only after that.
  await vi.advanceTimersByTimeAsync(0)
  expect(typed.state).toEqual({ digits: '7', isMissing: true })
  typed.type('1')
  expect(typed.state).toEqual({ digits: '1', isMissing: false })
  typed.clear()
  // Longer than any wait, so a timer that `clear` had left running would show up here.
  await vi.advanceTimersByTimeAsync(5000)
  expect([asked, typed.state]).toEqual([[7], null])
})
