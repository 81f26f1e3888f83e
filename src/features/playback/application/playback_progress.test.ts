import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PlaybackStats } from '../player_engine.ts'
import { PlaybackProgress } from './playback_progress.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const none = { renderedFrames: null, renderedAudioFrames: null }
const plays = { buffering: false }

test.each<[string, (second: number) => Partial<PlaybackStats>, string | null]>([
  ['frames a second of an engine that counts none', () => ({ ...none, framesPerSecond: 25 }), null],
  ['a bit rate of the same', () => ({ ...none, framesPerSecond: null, videoBitrateKbps: 4000 }), null],
  ['nothing', () => ({ ...none, framesPerSecond: 0 }), 'stalled'],
  ['counters that stand still', () => ({ renderedFrames: 9, renderedAudioFrames: 9, framesPerSecond: 25 }), 'stalled'],
  ['sound alone', (second) => ({ renderedFrames: 9, renderedAudioFrames: second }), null],
])('%s for ten seconds', (_, statsAt, trouble) => {
  const progress = new PlaybackProgress()
  for (let second = 0; second < 10; second++) {
    progress.noteStats(statsAt(second) as PlaybackStats)
    vi.advanceTimersByTime(1000)
  }
  expect(progress.trouble(plays, 20)).toBe(trouble)
})

test.each([
  ['that moved for 15 s before is frozen', { movesFor: 16 }, true],
  ['that had only just begun to move is not', { movesFor: 10 }, false],
  ['that never moved is a still one', { movesFor: 0 }, false],
  ['that waits for the stream is not', { movesFor: 16, buffersAt: 28 }, false],
])('a picture %s', (_, { movesFor, buffersAt }: { movesFor: number; buffersAt?: number }, isFrozen) => {
  const progress = new PlaybackProgress()
  let trouble = null
  for (let second = 1; second <= movesFor + 16; second++) {
    const renderedFrames = 25 * Math.min(second, movesFor)
    progress.noteStats({ renderedFrames, renderedAudioFrames: 47 * second } as PlaybackStats)
    vi.advanceTimersByTime(1000)
    trouble = progress.trouble({ buffering: second === buffersAt }, 20)
  }
  expect(trouble === 'frozen').toBe(isFrozen)
})
