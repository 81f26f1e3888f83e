import type { Container } from '../../../core/state/container.ts'
import type { PlayerEngine } from '../player_engine.ts'
import { aspectFor } from './aspect_mode.ts'
import type { EngineSlot } from './engine_slot.ts'
import type { NowPlaying } from './now_playing.ts'
import type { OpenOptions, PlaybackPlace } from './playback_place.ts'
import { contentId, isHlsAddress, resolvePlaybackUrl, sourceHeaders, type PlaybackSource } from './playback_source.ts'
import type { PlayerTracks } from './track_preferences.ts'

/** The steps by which a player gets a source. What fails is thrown: others know what to do about it. */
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

  /** From here on the player is about this source. */
  start(source: PlaybackSource, options: OpenOptions) {
    const isNewest = this.#now.start(source)
    this.#place.start(source, options)
    this.#tracks.startOver()
    return isNewest
  }

  /** Gives the engine for it; none when something else is wanted by then. */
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

  /** Gives the engine the source's address. */
  async load(source: PlaybackSource, engine: PlayerEngine) {
    const { isNewest } = this.#now
    const address = resolvePlaybackUrl(this.#place.sourceLoads(source))
    this.#now.isHeard = isNewest
    await engine.open(address, sourceHeaders(source, address), this.#place.seenMs)
    if (!isNewest()) return
    this.#slot.sourceOpened()
    this.#place.sourceOpened()
  }
}
