import type { Container, Provider } from '../../../core/state/container.ts'
import type { PlayerEngine } from '../player_engine.ts'
import { EngineSlot } from './engine_slot.ts'
import type { EngineFactory } from './engines.ts'
import type { LiveChannelSource } from './playback_source.ts'
import { PlayerTracks } from './track_preferences.ts'

/** What the player and the preview do alike: each has one engine, with its picture and its sound. */
export abstract class PicturePlayer {
  protected readonly container: Container
  protected readonly slot: EngineSlot
  /** The preview takes the preferred ones too: a change in full screen would break the picture. */
  readonly tracks: PlayerTracks

  constructor(container: Container, factory: Provider<EngineFactory>) {
    this.container = container
    this.slot = new EngineSlot(container, factory, (engine) => this.connect(engine))
    this.tracks = new PlayerTracks(container, () => this.slot.engine)
  }

  /** Begins to listen to an engine; gives the ways to stop. */
  protected abstract connect(engine: PlayerEngine): (() => void)[]

  /** Lets another player go on with the channel that plays here, in the same engine. None when there is none that could. */
  abstract giveTo(slot: EngineSlot): LiveChannelSource | null

  /**
   * Where the picture is shown, whichever engine plays it. Gives the way out, for the moment before the place goes; screens
   * use `PlayerPicture`.
   */
  showIn(place: HTMLElement) {
    return this.slot.showIn(place)
  }

  /** What plays has no picture. */
  get isSoundOnly() {
    return this.slot.engine?.isSoundOnly ?? false
  }

  readonly listenSoundOnly = (changed: () => void) => this.slot.soundOnlyChanges.listen(changed)

  setMuted(isMuted: boolean) {
    this.slot.setMuted(isMuted)
  }

  setLowestRendition(isLowest: boolean) {
    this.slot.setLowestRendition(isLowest)
  }

  /** Only while somebody listens does the engine collect all of them. */
  get stats() {
    return this.slot.stats
  }
}
