/** Slower than anybody hears. */
const catchUpRate = 1.02
const toleratedSeconds = 1.5

/** Brings a live picture that has fallen behind back to where it was. */
export class LiveLag {
  readonly #video: HTMLVideoElement
  /** How much of the stream was here in advance when it began. */
  #reserveSeconds: number | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
  }

  startOver() {
    this.#reserveSeconds = null
  }

  /** The user has paused the picture: it stays behind. */
  accept() {
    this.#reserveSeconds = Infinity
  }

  /** To be called every second while it plays. */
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
