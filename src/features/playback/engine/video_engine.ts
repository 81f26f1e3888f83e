import { EngineSignals } from './engine_signals.ts'
import { Picture } from './picture.ts'
import type { AspectMode } from '../player_engine.ts'

/** What all engines that play in a `<video>` have in common. */
export abstract class VideoEngine extends EngineSignals {
  protected readonly video = document.createElement('video')
  readonly #picture = new Picture(this.video, this.pictureInPictureChanges)
  /** Whether the browser refuses sound, since the user hasn't pressed a key or touched the page yet. */
  #isSilenced = false

  constructor() {
    super()
    this.video.playsInline = true
    const look = () =>
      this.setSoundOnly(this.video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && this.video.videoWidth === 0)
    for (const event of ['loadeddata', 'resize', 'emptied']) this.video.addEventListener(event, look)
  }

  /**
   * Whether playback is paused. A `<video>` also says so at its end and before it has any data, which doesn't count.
   */
  get paused() {
    return this.video.paused && !this.video.ended && this.video.readyState > HTMLMediaElement.HAVE_NOTHING
  }

  async setVolume(level: number) {
    this.video.volume = level
    this.video.muted = level === 0 || this.#isSilenced
  }

  /** Plays without sound until the user presses a key or touches the page, which is when browser tabs allow sound. */
  protected async playSilenced() {
    this.#isSilenced = true
    this.video.muted = true
    for (const type of ['keydown', 'pointerup']) window.addEventListener(type, this.#allowSound, true)
    await this.video.play()
  }

  readonly #allowSound = () => {
    // The Escape key doesn't make the browser allow sound.
    if (!navigator.userActivation.hasBeenActive) return
    for (const type of ['keydown', 'pointerup']) window.removeEventListener(type, this.#allowSound, true)
    this.#isSilenced = false
    this.video.muted = this.video.volume === 0
  }

  captureFrame() {
    return this.#picture.capture()
  }

  enterPictureInPicture() {
    return this.#picture.enterPictureInPicture()
  }

  showIn(place: HTMLElement) {
    this.#picture.showIn(place)
  }

  setAspect(mode: AspectMode) {
    this.#picture.setAspect(mode)
  }

  /** Does nothing: the statistics of a `<video>` cost nothing. */
  setStatsEnabled() {}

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
