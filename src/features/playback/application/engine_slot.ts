import type { Container, Provider } from '../../../core/state/container.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { inPipMode } from '../../../platform/services.ts'
import { Emitter, type Stream } from '../../../core/state/emitter.ts'
import { clearPlace } from '../engine/picture.ts'
import type { AspectMode, PlaybackStats, PlayerEngine } from '../player_engine.ts'
import { deviceVolume } from './device_output.ts'
import type { EngineFactory } from './engines.ts'
import { keepLastStats, warn } from './playback_reports.ts'

/** The one engine of a player or preview: built when needed, taken over from another, replaced when it no longer fits. */
export class EngineSlot {
  readonly #container: Container
  readonly #factory: Provider<EngineFactory>
  /** Begins to listen to an engine; gives the ways to stop. */
  readonly #connect: (engine: PlayerEngine) => (() => void)[]
  #engine: PlayerEngine | null = null
  #connections: (() => void)[] = []
  /** What the engine was made for. */
  #suits: EngineFactory | null = null
  #isOutdated = false
  readonly #changes = new NewestRun()
  #build: Promise<PlayerEngine | null> | null = null
  #isMuted = false
  #isLowestRendition = false
  #place: HTMLElement | null = null
  #aspect: AspectMode = 'fit'
  readonly soundOnlyChanges = new Emitter<boolean>()
  readonly #stats = new Emitter<PlaybackStats>()
  /** Of whichever engine plays. It collects all of them only while somebody listens. */
  readonly stats: Stream<PlaybackStats> = {
    listen: (listener) => {
      const stop = this.#stats.listen(listener)
      this.#engine?.setStatsEnabled(true)
      return () => {
        stop()
        this.#engine?.setStatsEnabled(this.#stats.hasListeners)
      }
    },
  }

  constructor(
    container: Container,
    factory: Provider<EngineFactory>,
    connect: (engine: PlayerEngine) => (() => void)[],
  ) {
    this.#container = container
    this.#factory = factory
    this.#connect = connect
    container.listen(deviceVolume, () => this.#applyVolume())
  }

  get engine() {
    return this.#engine
  }

  /** Fails when no engine can be built; none when the slot was emptied meanwhile. */
  ensure(): Promise<PlayerEngine | null> {
    const isFit = !this.#isOutdated && this.#suits === this.#container.read(this.#factory)
    if (this.#engine && isFit) return Promise.resolve(this.#engine)
    this.#build ??= this.#buildNew()
    return this.#build
  }

  /** Goes on with another slot's engine, as it plays. False when that decodes otherwise than it should here. */
  takeOver(other: EngineSlot): boolean {
    const factory = this.#container.read(this.#factory)
    if (!other.#engine || other.#suits?.hardwareDecoding !== factory.hardwareDecoding) return false
    this.release().catch(() => {}) // never fails
    const engine = other.#takeOut()!
    this.#fill(engine, factory)
    engine.setBufferSeconds(factory.bufferSeconds).catch(warn('setBufferSeconds failed'))
    return true
  }

  /** The next source gets a new engine. */
  outdate() {
    this.#isOutdated = true
  }

  /** Ends when the engine has left its provider. */
  async release() {
    await disposeEngine(this.#takeOut())
  }

  setMuted(isMuted: boolean) {
    this.#isMuted = isMuted
    this.#applyVolume()
  }

  setLowestRendition(isLowest: boolean) {
    this.#isLowestRendition = isLowest
    this.#engine?.setLowestRendition(isLowest).catch(warn('setLowestRendition failed'))
  }

  /** An engine may choose its rendition anew for each stream. */
  sourceOpened() {
    if (this.#isLowestRendition) this.setLowestRendition(true)
  }

  setAspect(mode: AspectMode) {
    this.#aspect = mode
    if (this.#place) this.#engine?.setAspect(mode)
  }

  /**
   * Gives the way out, for the moment before the place goes. An engine that has changed hands stays where it is seen until
   * its new owner has a place, so that the picture is there in each frame.
   */
  showIn(place: HTMLElement): () => void {
    this.#place = place
    this.#showEngine()
    return () => {
      clearPlace(place)
      if (this.#place === place) this.#place = null
    }
  }

  async #buildNew(): Promise<PlayerEngine | null> {
    const old = this.#takeOut()
    const isNewest = this.#changes.start()
    try {
      await disposeEngine(old)
      if (!isNewest()) return null
      const factory = this.#container.read(this.#factory)
      const engine = await factory.build()
      engine.pictureInPictureChanges.listen((isOn) => this.#container.set(inPipMode, isOn))
      if (isNewest()) {
        this.#fill(engine, factory)
        return engine
      }
      await disposeEngine(engine)
      return null
    } finally {
      if (isNewest()) this.#build = null
    }
  }

  #fill(engine: PlayerEngine, suits: EngineFactory) {
    this.#engine = engine
    this.#suits = suits
    this.#isOutdated = false
    this.#connections = [
      ...this.#connect(engine),
      engine.stats.listen((stats) => this.#onStats(stats)),
      engine.soundOnlyChanges.listen((isSoundOnly) => this.soundOnlyChanges.emit(isSoundOnly)),
    ]
    this.soundOnlyChanges.emit(engine.isSoundOnly)
    engine.setStatsEnabled(this.#stats.hasListeners)
    this.#applyVolume()
    this.setLowestRendition(this.#isLowestRendition)
    this.#showEngine()
  }

  #showEngine() {
    if (!this.#place || !this.#engine) return
    this.#engine.setAspect(this.#aspect)
    this.#engine.showIn(this.#place)
  }

  #applyVolume() {
    const level = this.#isMuted ? 0 : this.#container.read(deviceVolume)
    this.#engine?.setVolume(level).catch(warn('setVolume failed'))
  }

  #onStats(stats: PlaybackStats) {
    this.#stats.emit(stats)
    keepLastStats(this.#container, stats)
  }

  /** A build that still runs is given up. */
  #takeOut(): PlayerEngine | null {
    this.#changes.cancel()
    this.#build = null
    const engine = this.#engine
    this.#engine = null
    for (const disconnect of this.#connections.splice(0)) disconnect()
    this.soundOnlyChanges.emit(false)
    return engine
  }
}

/** Never fails: nobody could do anything about it. */
async function disposeEngine(engine: PlayerEngine | null) {
  try {
    await engine?.dispose()
  } catch (error) {
    AppLogger.warn('an engine was not disposed', error)
  }
}
