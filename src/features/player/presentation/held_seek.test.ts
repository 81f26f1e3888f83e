/*
 * Drives `HeldSeek` with a made-up film and fake timers, so holds of seconds take no real time and
 * steps fall on exact milliseconds.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HeldSeek, type SeekDirection } from './held_seek.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Writes down each seek in seconds, such as `to 136` or `by 10`. The position stays fixed, so a
 * target depends only on the steps.
 */
function film(positionMs: number, durationMs = 5_400_000) {
  const seeks: string[] = []
  const player = {
    seekTo: async (ms: number) => void seeks.push(`to ${ms / 1000}`),
    seekBy: async (ms: number) => void seeks.push(`by ${ms / 1000}`),
  }
  return { seeks, seek: new HeldSeek(() => ({ positionMs, durationMs, player })) }
}

/** Holds a seek key, which repeats ten times a second. */
function hold(seek: HeldSeek, direction: SeekDirection, ms: number) {
  // With a hold of 0 ms the loop doesn't run: a press without a repeat, which seeks by 10 s.
  seek.press(direction)
  for (let passed = 0; passed < ms; passed += 100) {
    seek.repeat(direction)
    vi.advanceTimersByTime(100)
  }
}

// Steps come every 200 ms and grow by 4 s from 8 s: 600 ms from 100 s gives 100 + 8 + 12 + 16 =
// 136.
for (const { name, from, durationMs, direction, heldMs, seeks } of [
  { name: 'pressed once, 10 s on', from: 100, direction: 1, heldMs: 0, seeks: ['by 10'] },
  { name: 'held for three steps, one seek', from: 100, direction: 1, heldMs: 600, seeks: ['to 136'] },
  { name: 'held back, no further than the beginning', from: 30, direction: -1, heldMs: 2000, seeks: ['to 0'] },
  {
    name: 'held on, no further than the end',
    from: 100,
    durationMs: 120_000,
    direction: 1,
    heldMs: 2000,
    seeks: ['to 120'],
  },
  { name: 'held, length unknown', from: 0, durationMs: 0, direction: 1, heldMs: 400, seeks: ['to 20'] },
] as const) {
  test(`a seek key: ${name}`, () => {
    const { seek, seeks: made } = film(from * 1000, durationMs)
    hold(seek, direction, heldMs)
    expect(made).toEqual([])
    seek.release(direction)
    // Runs well past the 700 ms rest, to show that no timer left over seeks again.
    vi.advanceTimersByTime(5000)
    expect([made, seek.state]).toEqual([seeks, null])
  })
}

test('a seek key whose release nobody tells ends 700 ms after its last repeat; a page that is left seeks nothing', () => {
  const { seek, seeks } = film(100_000)
  hold(seek, 1, 100)
  // The only repeat came at 0 ms and 100 ms have passed, so this stops at 699 ms.
  vi.advanceTimersByTime(599)
  expect(seeks).toEqual([])
  vi.advanceTimersByTime(1)
  // Three steps from 100 s on: 8, 12 and 16 s.
  expect([seeks, seek.state]).toEqual([['to 136'], null])
  // A release that arrives late finds no pressed key and seeks nothing.
  seek.release(1)
  hold(seek, 1, 600)
  seek.drop()
  vi.advanceTimersByTime(5000)
  expect(seeks).toHaveLength(1)
})
