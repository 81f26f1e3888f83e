import type { Container, Provider } from '../../../core/state/container.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { bufferBytesForSeconds } from '../engine/create_engine.ts'
import { Emitter, type Stream } from '../engine/emitter.ts'
import type { PictureFit, PlaybackStats, PlayerEngine } from '../engine/player_engine.ts'
import { disposeEngine, type ParkedEngine } from './engine_handoff.ts'
import { keepLastStats, warn } from './playback_reports.ts'
import type { EngineFactory } from './engines.ts'

/** The one engine of a player or preview: built when needed, taken over from the other, replaced when it no longer fits. */
export class EngineSlot {
  readonly #container: Container
  readonly #factory: Provider<EngineFactory>
  /** Begins to listen to an engine; gives the ways to stop. */
  readonly #connect: (engine: PlayerEngine) => (() => void)[]
  #engine: PlayerEngine | null = null
  #connections: (() => void)[] = []
  /** Which factory the engine suits. None: the next source gets a new engine. */
  #suits: EngineFactory | null = null
  readonly #changes = new NewestRun()
  #build: Promise<PlayerEngine | null> | null = null
  #isMuted = false
  #isLowestRendition = false
  #parent: HTMLElement | null = null
  #fit: PictureFit = 'contain'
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
  }

  get engine() {
    return this.#engine
  }

  /** Fails when no engine can be built; none when the slot was emptied meanwhile. */
  ensure(): Promise<PlayerEngine | null> {
    if (this.#engine && this.#suits === this.#container.read(this.#factory)) return Promise.resolve(this.#engine)
    this.#build ??= this.#buildNew()
    return this.#build
  }

  /** False when the engine can't go on for this player; then it's gone. */
  async adopt({ engine, hardwareDecoding }: ParkedEngine): Promise<boolean> {
    const isNewest = this.#startChange()
    let hasEnded = false
    const stopListening = engine.completions.listen(() => (hasEnded = true))
    await disposeEngine(this.#takeOut())
    const factory = this.#container.read(this.#factory)
    const isResized = await engine.setBufferBytes(bufferBytesForSeconds(factory.bufferSeconds))
    stopListening()
    const plays = !hasEnded && (engine.playing || engine.buffering)
    if (!isNewest() || !plays || hardwareDecoding !== factory.hardwareDecoding) {
      await disposeEngine(engine)
      return false
    }
    // With a buffer of another length it plays on, but isn't used for another source.
    this.#fill(engine, isResized ? factory : null)
    return true
  }

  /** The next source gets a new engine. */
  outdate() {
    this.#suits = null
  }

  async release() {
    await disposeEngine(this.detach())
  }

  /** Gives the engine away as it plays. Its picture leaves a place that may be gone before the next one is there. */
  detach(): PlayerEngine | null {
    this.#startChange()
    const engine = this.#takeOut()
    engine?.showIn(null)
    return engine
  }

  setMuted(isMuted: boolean) {
    this.#isMuted = isMuted
    this.#engine?.setMuted(isMuted).catch(warn('setMuted failed'))
  }

  setLowestRendition(isLowest: boolean) {
    this.#isLowestRendition = isLowest
    this.#engine?.setLowestRendition(isLowest).catch(warn('setLowestRendition failed'))
  }

  /** An engine may choose its rendition anew for each stream. */
  sourceOpened() {
    if (this.#isLowestRendition) this.setLowestRendition(true)
  }

  showIn(parent: HTMLElement | null, fit: PictureFit) {
    this.#parent = parent
    this.#fit = fit
    this.#engine?.setFit(fit)
    this.#engine?.showIn(parent)
  }

  async #buildNew(): Promise<PlayerEngine | null> {
    const isNewest = this.#changes.start()
    try {
      await disposeEngine(this.#takeOut())
      if (!isNewest()) return null
      const factory = this.#container.read(this.#factory)
      const engine = await factory.build()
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

  /** A build that still runs is given up. */
  #startChange() {
    this.#build = null
    return this.#changes.start()
  }

  #fill(engine: PlayerEngine, suits: EngineFactory | null) {
    this.#engine = engine
    this.#suits = suits
    this.#connections = [...this.#connect(engine), engine.stats.listen((stats) => this.#onStats(stats))]
    engine.setStatsEnabled(this.#stats.hasListeners)
    this.setMuted(this.#isMuted)
    this.setLowestRendition(this.#isLowestRendition)
    this.showIn(this.#parent, this.#fit)
  }

  #onStats(stats: PlaybackStats) {
    this.#stats.emit(stats)
    keepLastStats(this.#container, stats)
  }

  #takeOut(): PlayerEngine | null {
    const engine = this.#engine
    this.#engine = null
    for (const disconnect of this.#connections.splice(0)) disconnect()
    return engine
  }
}
