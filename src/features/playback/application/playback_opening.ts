import type { Container } from '../../../core/state/container.ts'
import type { PlayerEngine } from '../player_engine.ts'
import { aspectFor } from './aspect_mode.ts'
import type { EngineSlot } from './engine_slot.ts'
import type { NowPlaying } from './now_playing.ts'
import type { OpenOptions, PlaybackPlace } from './playback_place.ts'
import { contentId, isHlsAddress, resolvePlaybackUrl, sourceHeaders, type PlaybackSource } from './playback_source.ts'
import type { PlayerTracks } from './track_preferences.ts'

/** The steps by which a player opens a source. Failures are thrown: `PlaybackRecovery` knows what to do about them. */
export class PlaybackOpening {
  readonly #container: Container
  readonly #now: NowPlaying
  readonly #slot: EngineSlot
  readonly #place: PlaybackPlace
  readonly #tracks: PlayerTracks

  constructor(container: Container, now: NowPlaying, slot: EngineSlot, place: PlaybackPlace, tracks: PlayerTracks) {
    this.#container = container
    this.#now = now
    this.#slot = slot
    this.#place = place
    this.#tracks = tracks
  }

  /** Makes this the player's source, before anything is loaded. Returns a function that tells whether it still is. */
  start(source: PlaybackSource, options: OpenOptions) {
    const isNewest = this.#now.start(source)
    this.#place.start(source, options)
    this.#tracks.startOver()
    return isNewest
  }

  /** The engine for the source, ready to load it. Null if something else is wanted by then. */
  async prepare(source: PlaybackSource): Promise<PlayerEngine | null> {
    const { isNewest } = this.#now
    const aspect = aspectFor(this.#container, source)
    this.#slot.setAspect(aspect)
    this.#now.happened({ what: 'opened', picture: { contentId: contentId(source), aspect } })
    const engine = await this.#slot.ensure()
    if (!engine || !isNewest()) return null
    const isLiveList = source.kind === 'live' && isHlsAddress(source.channel.streamUrl)
    await (isLiveList ? engine.applyLiveOpenTuning() : engine.restoreDefaultOpenTuning())
    return isNewest() ? engine : null
  }

  /** `hasPlayed` tells whether the source is loaded again after it has played. */
  async load(source: PlaybackSource, engine: PlayerEngine, hasPlayed: boolean) {
    const { isNewest } = this.#now
    const address = resolvePlaybackUrl(this.#place.sourceLoads(source))
    this.#now.isHeard = isNewest
    // A stream begins with its own tracks, so the preferred ones are chosen again after a break. But if nothing has played
    // with them, they may be why: an HLS list may name sound that the provider doesn't have.
    if (hasPlayed || !this.#tracks.hasApplied) this.#tracks.startOver()
    await engine.open(address, sourceHeaders(source, address), this.#place.seenMs)
    if (!isNewest()) return
    this.#slot.sourceOpened()
    this.#place.sourceOpened()
  }
}
