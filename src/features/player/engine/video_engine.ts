import { EngineSignals } from './engine_signals.ts'
import { Picture } from './picture.ts'
import type { PictureFit } from './player_engine.ts'

/** What all engines do alike that play in a `<video>`. */
export abstract class VideoEngine extends EngineSignals {
  protected readonly video = document.createElement('video')
  readonly #picture = new Picture(this.video)

  constructor() {
    super()
    this.video.playsInline = true
  }

  async setMuted(muted: boolean) {
    this.video.muted = muted
  }

  captureFrame() {
    return this.#picture.capture()
  }

  showIn(parent: HTMLElement | null) {
    this.#picture.showIn(parent)
  }

  setFit(fit: PictureFit) {
    this.#picture.setFit(fit)
  }

  /** They cost nothing here. */
  setStatsEnabled() {}

  async setBufferBytes() {
    return false
  }
  async applyLiveOpenTuning() {
    return false
  }
  async restoreDefaultOpenTuning() {
    return false
  }

  async dispose() {
    this.#picture.remove()
    this.closeSignals()
  }
}
