import { AppLogger } from '../../../core/log/logger.ts'
import { provider } from '../../../core/state/container.ts'
import type { PlayerEngine } from '../engine/player_engine.ts'

/** An engine that plays a channel while preview and player change places. */
export interface ParkedEngine {
  readonly engine: PlayerEngine
  readonly playlistId: number
  readonly channelId: number
  /** What the engine was built for. */
  readonly hardwareDecoding: boolean
}

/** Hands a playing engine from the preview to the player or back, so that the provider sees one connection. */
export class EngineHandoff {
  #parked: ParkedEngine | null = null

  park(parked: ParkedEngine) {
    if (this.#parked) AppLogger.warn('EngineHandoff: parked over a pending engine — disposing it')
    this.discard().catch(() => {}) // never fails
    this.#parked = parked
  }

  /** Empties the place in any case; an engine that plays another channel has left its provider when this ends. */
  async take(playlistId: number, channelId: number): Promise<ParkedEngine | null> {
    const parked = this.#parked
    if (parked?.playlistId === playlistId && parked.channelId === channelId) {
      this.#parked = null
      return parked
    }
    await this.discard()
    return null
  }

  async discard() {
    const engine = this.#parked?.engine ?? null
    this.#parked = null
    await disposeEngine(engine)
  }
}

export const engineHandoff = provider('engineHandoff', (ref) => {
  const handoff = new EngineHandoff()
  ref.onDispose(() => {
    handoff.discard().catch(() => {}) // never fails
  })
  return handoff
})

/** Never fails: nobody could do anything about it. */
export async function disposeEngine(engine: PlayerEngine | null) {
  try {
    await engine?.dispose()
  } catch (error) {
    AppLogger.warn('an engine was not disposed', error)
  }
}
