import type { Container, Provider } from '../../../core/state/container.ts'
import type { PlayerEngine } from '../player_engine.ts'
import { EngineSlot } from './engine_slot.ts'
import type { EngineFactory } from './engines.ts'
import type { LiveChannelSource } from './playback_source.ts'
import { PlayerTracks } from './track_preferences.ts'

/** What the player and the preview have in common: one engine each, with its picture and its sound. */
export abstract class PicturePlayer {
  protected readonly container: Container
  protected readonly slot: EngineSlot
  /**
   * The tracks that play. The preview uses the preferred ones already, since switching in the player would interrupt
   * the picture.
   */
  readonly tracks: PlayerTracks

  constructor(container: Container, factory: Provider<EngineFactory>) {
    this.container = container
    this.slot = new EngineSlot(container, factory, (engine) => this.connect(engine))
    this.tracks = new PlayerTracks(container, () => this.slot.engine)
  }

  /** Starts listening to an engine. Returns the functions that stop the listening. */
  protected abstract connect(engine: PlayerEngine): (() => void)[]

  /** Hands the live channel to another player's slot, with the engine that plays it. Null if that isn't possible. */
  abstract giveTo(slot: EngineSlot): LiveChannelSource | null

  /**
   * Shows the picture in this element, whichever engine plays it. Returns a function to call before the element is
   * removed. Screens use the component `PlayerPicture` instead.
   */
  showIn(place: HTMLElement) {
    return this.slot.showIn(place)
  }

  /** Whether what plays has no picture, like radio. */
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

  /** The engine's statistics. It collects all of them only while somebody listens. */
  get stats() {
    return this.slot.stats
  }
}
