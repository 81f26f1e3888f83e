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

/** Holds the engine of a player or preview: builds one or takes one over, and replaces it when it no longer fits. */
export class EngineSlot {
  readonly #container: Container
  readonly #factory: Provider<EngineFactory>
  /** Starts listening to an engine. Returns the functions that stop the listening. */
  readonly #connect: (engine: PlayerEngine) => (() => void)[]
  #engine: PlayerEngine | null = null
  #connections: (() => void)[] = []
  /** The factory whose settings the engine fits. */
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
  /** The statistics of whichever engine plays. It collects all of them only while somebody listens. */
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

  /**
   * Returns an engine that fits the present settings, and builds one if necessary. Null if the slot is emptied
   * meanwhile; throws if building fails.
   */
  ensure(): Promise<PlayerEngine | null> {
    const isFit = !this.#isOutdated && this.#suits === this.#container.read(this.#factory)
    if (this.#engine && isFit) return Promise.resolve(this.#engine)
    this.#build ??= this.#buildNew()
    return this.#build
  }

  /**
   * Takes over another slot's playing engine. False if there is none, or if its hardware decoding is set differently.
   */
  takeOver(other: EngineSlot): boolean {
    const factory = this.#container.read(this.#factory)
    if (!other.#engine || other.#suits?.hardwareDecoding !== factory.hardwareDecoding) return false
    this.release().catch(() => {}) // never fails
    const engine = other.#takeOut()!
    this.#fill(engine, factory)
    engine.setBufferSeconds(factory.bufferSeconds).catch(warn('setBufferSeconds failed'))
    return true
  }

  /** Makes the next source get a new engine. */
  outdate() {
    this.#isOutdated = true
  }

  /** Empties the slot. Resolves once the engine's connection to the provider is closed. */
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

  /** Called after each opening, since an engine may choose its rendition anew for each stream. */
  sourceOpened() {
    if (this.#isLowestRendition) this.setLowestRendition(true)
  }

  setAspect(mode: AspectMode) {
    this.#aspect = mode
    if (this.#place) this.#engine?.setAspect(mode)
  }

  /**
   * Shows the picture in this element. Returns a function to call before the element is removed. If another slot takes
   * over the engine, the picture stays here until that slot has an element, so that it never disappears.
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

  /** Empties the slot and returns its engine. A build that still runs is given up. */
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

/** Disposes the engine. A failure is only logged, since nobody could do anything about it. */
async function disposeEngine(engine: PlayerEngine | null) {
  try {
    await engine?.dispose()
  } catch (error) {
    AppLogger.warn('an engine was not disposed', error)
  }
}
