import type { PlayerController } from './player_controller.ts'

const windowMs = 6000
const shortestMs = 4000
const mostDropped = 0.2

/**
 * Calls `found` once, when the device is too slow for what the player shows: for some seconds, a fifth of the pictures
 * was missing. Returns the function that ends this.
 */
export function watchFrameDrops(player: PlayerController, found: () => void): () => void {
  let samples: { at: number; dropped: number }[] = []
  const stops = [
    player.stateChanges.listen(({ phase }) => {
      if (phase === 'opening') samples = []
    }),
    player.stats.listen(({ droppedFrames: dropped, framesPerSecond }) => {
      if (dropped === null || !framesPerSecond) return
      const at = performance.now()
      // A smaller number means that the engine has begun to count anew.
      if (dropped < (samples.at(-1)?.dropped ?? 0)) samples = []
      samples = [...samples.filter((sample) => at - sample.at <= windowMs), { at, dropped }]
      const [first] = samples
      const ms = at - first!.at
      if (ms < shortestMs || dropped - first!.dropped < (mostDropped * framesPerSecond * ms) / 1000) return
      stop()
      found()
    }),
  ]
  const stop = () => {
    for (const one of stops) one()
  }
  return stop
}
