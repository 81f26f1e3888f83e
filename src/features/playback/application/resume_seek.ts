import { AppLogger } from '../../../core/log/logger.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'

const maxAttempts = 2
const nearEnoughMs = 3000
const beforeEndMs = 5000

/** Seeks to the position at which a source was left, once the source is open and its length is known. */
export class ResumeSeek {
  readonly #seek: (positionMs: number) => Promise<void>
  readonly #runs = new NewestRun()
  #targetMs: number | null = null
  #step: 'opening' | 'ready' | 'seeking' | 'sought' = 'opening'
  #attempts = 0
  #durationMs = 0

  constructor(seek: (positionMs: number) => Promise<void>) {
    this.#seek = seek
  }

  /** Where playback is to go on; null once it does. */
  get targetMs() {
    return this.#targetMs
  }

  /** Called before a source is opened. */
  start(targetMs: number | null) {
    this.#runs.cancel()
    this.#targetMs = targetMs || null
    this.#step = 'opening'
    this.#attempts = 0
    this.#durationMs = 0
  }

  /** Forgets the target: playback has reached it, or the user has chosen another position. */
  clear() {
    this.#runs.cancel()
    this.#targetMs = null
  }

  sourceOpened() {
    if (this.#step === 'opening') this.#step = 'ready'
    this.#trySeek()
  }

  noteDuration(durationMs: number) {
    this.#durationMs = durationMs
    this.#trySeek()
  }

  /** Called when the picture begins. Seeks once more if the engine has ignored the first seek. */
  notePlaying(positionMs: number, durationMs: number) {
    this.notePosition(positionMs)
    if (this.#step === 'sought' && this.#attempts < maxAttempts) this.#step = 'ready'
    this.noteDuration(durationMs)
  }

  notePosition(positionMs: number) {
    if (this.#targetMs === null || this.#step !== 'sought') return
    if (positionMs + nearEnoughMs >= this.#reachable(this.#targetMs)) this.clear()
  }

  #trySeek() {
    if (this.#targetMs === null || this.#step !== 'ready' || this.#durationMs <= 0) return
    this.#step = 'seeking'
    this.#attempts++
    const isNewest = this.#runs.start()
    this.#seek(this.#reachable(this.#targetMs)).then(
      () => {
        if (isNewest()) this.#step = 'sought'
      },
      (error: unknown) => {
        if (!isNewest()) return
        AppLogger.warn(`VOD resume seek failed (attempt ${this.#attempts} of ${maxAttempts})`, error)
        this.#step = this.#attempts < maxAttempts ? 'ready' : 'sought'
        this.#trySeek()
      },
    )
  }

  #reachable(targetMs: number) {
    return targetMs < this.#durationMs ? targetMs : Math.max(this.#durationMs - beforeEndMs, 0)
  }
}
