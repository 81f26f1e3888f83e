/*
 * Feeds `watchFrameDrops` one count of dropped frames per second on a fake clock and checks how
 * often it reports.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Emitter } from '../../../core/state/emitter.ts'
import { noStats, type PlaybackStats } from '../player_engine.ts'
import { watchFrameDrops } from './frame_drops.ts'
import type { PlayerController } from './player_controller.ts'
import type { PlayerState } from './player_state.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// At 25 pictures a second, 4 s hold 100, so the limit is 20. The first row reaches it exactly at 4
// s, and its further losses show that the report comes once. The last row starts over at 0 and
// then spans just 3 s.
test.each<[string, (number | 'other channel')[], told: number]>([
  ['20 of 100', [0, 5, 10, 15, 20, 40, 60, 80, 100], 1],
  ['19 of 100', [0, 5, 10, 15, 19], 0],
  ['all, but for 3 s', [0, 25, 50, 75], 0],
  ['20 long ago', [0, 20, 20, 20, 20, 20, 20, 20, 20], 1],
  ['10 each of two channels', [0, 5, 10, 'other channel', 10, 15, 20], 0],
  ['counted anew', [90, 95, 100, 0, 5, 10, 15], 0],
])('pictures that are missing: %s', (_, counts, told) => {
  const stats = new Emitter<PlaybackStats>()
  const stateChanges = new Emitter<PlayerState>()
  let times = 0
  // The cast suffices because the function reads nothing but these two emitters.
  watchFrameDrops({ stats, stateChanges } as unknown as PlayerController, () => times++)
  for (const droppedFrames of counts) {
    if (droppedFrames === 'other channel') stateChanges.emit({ phase: 'opening' } as PlayerState)
    else stats.emit({ ...noStats, droppedFrames, framesPerSecond: 25 })
    vi.advanceTimersByTime(1000)
  }
  expect(times).toBe(told)
})
