/** The playback speed while a picture catches up: so little faster that nobody hears it. */
const catchUpRate = 1.02
const toleratedSeconds = 1.5

/** When a live picture has fallen behind, plays it slightly faster until it has caught up. */
export class LiveLag {
  readonly #video: HTMLVideoElement
  /** How much of the stream was buffered when it began to play. */
  #reserveSeconds: number | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
  }

  startOver() {
    this.#reserveSeconds = null
  }

  /** Called when the user pauses the picture: from then on it may stay behind. */
  accept() {
    this.#reserveSeconds = Infinity
  }

  /** Brings a picture that lags behind closer to the live end. Call this every second while it plays. */
  catchUp() {
    const { buffered, currentTime } = this.#video
    if (buffered.length === 0) return
    const reserve = buffered.end(buffered.length - 1) - currentTime
    this.#reserveSeconds ??= reserve
    const lag = reserve - this.#reserveSeconds
    if (lag > toleratedSeconds) this.#video.playbackRate = catchUpRate
    else if (lag <= 0) this.#video.playbackRate = 1
  }
}
