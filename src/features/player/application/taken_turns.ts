import type { PlayerController } from '../../playback/application/player_controller.ts'

/**
 * A stream that fails within this time after the other one was opened counts as ended by it. A player may notice the
 * end some seconds late.
 */
const noticedMs = 15_000
const mostTurns = 2

/** Calls `found` when two streams keep ending each other: each one that begins breaks the other, which begins anew. */
export function watchTakenTurns(players: readonly PlayerController[], found: () => void): () => void {
  const openedAt = players.map(() => -Infinity)
  const playedAt = players.map(({ state }) => ('positionMs' in state ? 0 : Infinity))
  let turns = 0
  const stops = players.map((player, i) =>
    player.stateChanges.listen(({ phase }) => {
      if (phase === 'opening') openedAt[i] = performance.now()
      if (phase === 'playing') playedAt[i] = Math.min(playedAt[i]!, performance.now())
      if (phase === 'playing' || phase === 'stalled' || phase === 'paused') return
      const otherOpenedAt = openedAt[1 - i]!
      const isBroken = phase === 'retrying' && playedAt[i]! < otherOpenedAt
      playedAt[i] = Infinity
      if (isBroken && performance.now() - otherOpenedAt < noticedMs && ++turns === mostTurns) found()
    }),
  )
  return () => {
    for (const stop of stops) stop()
  }
}
