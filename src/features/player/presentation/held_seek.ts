import type { PlayerController } from '../../playback/application/player_controller.ts'
import { Emitter } from '../../../core/state/emitter.ts'

export const skipMs = 10_000
const tickMs = 200
/** How long after its last repeat a key counts as released, since some remotes never report the release. */
const restMs = 700

/** 1 seeks forward, -1 back. */
export type SeekDirection = 1 | -1

export interface SeekPreview {
  readonly targetMs: number
  readonly startMs: number
  /** 0 while the length isn't known. */
  readonly durationMs: number
}

interface SeekPlace {
  readonly positionMs: number
  readonly durationMs: number
  readonly player: Pick<PlayerController, 'seekTo' | 'seekBy'>
}

/**
 * Moves through a film. A key press seeks by 10 s. While a key is held, a target runs ahead, faster and faster, and the
 * film follows with one seek on release. A finger moves the target itself.
 */
export class HeldSeek {
  /** What `SeekPreviewCard` shows. */
  state: SeekPreview | null = null
  readonly #place: () => SeekPlace
  readonly #changes = new Emitter<void>()
  #pressed: SeekDirection | null = null
  #ticker: ReturnType<typeof setInterval> | undefined
  #rest: ReturnType<typeof setTimeout> | undefined

  constructor(place: () => SeekPlace) {
    this.#place = place
  }

  readonly listen = (changed: () => void) => this.#changes.listen(changed)

  press(direction: SeekDirection) {
    this.drop()
    this.#pressed = direction
  }

  repeat(direction: SeekDirection) {
    if (this.#pressed !== direction) return
    if (!this.state) this.#begin(direction)
    clearTimeout(this.#rest)
    this.#rest = setTimeout(() => this.release(direction), restMs)
  }

  release(direction: SeekDirection) {
    if (this.#pressed !== direction) return
    const { state } = this
    const { player } = this.#place()
    this.drop()
    const seeking = state ? player.seekTo(state.targetMs) : player.seekBy(direction * skipMs)
    seeking.catch((error: unknown) => reportError(error))
  }

  /** Moves the target to this distance from the film's position, while a finger drags. */
  scrub(byMs: number) {
    const { startMs, durationMs } = this.state ?? this.#start()
    this.#show({ startMs, durationMs, targetMs: within(startMs + byMs, durationMs) })
  }

  /** Seeks to the target when the finger has left. */
  letGo() {
    const { state } = this
    this.drop()
    if (state) this.#place().player.seekTo(state.targetMs).catch(reportError)
  }

  /** Forgets the target, without a seek. */
  readonly drop = () => {
    clearInterval(this.#ticker)
    clearTimeout(this.#rest)
    this.#pressed = null
    if (this.state) this.#show(null)
  }

  #begin(direction: SeekDirection) {
    const { startMs, durationMs } = this.#start()
    let targetMs = startMs
    let stepSeconds = 8
    this.#show({ targetMs, startMs, durationMs })
    this.#ticker = setInterval(() => {
      targetMs = within(targetMs + direction * stepSeconds * 1000, durationMs)
      stepSeconds = Math.min(stepSeconds + 4, 60)
      this.#show({ targetMs, startMs, durationMs })
    }, tickMs)
  }

  #start() {
    const { positionMs: startMs, durationMs } = this.#place()
    return { startMs, durationMs }
  }

  #show(state: SeekPreview | null) {
    this.state = state
    this.#changes.emit()
  }
}

const within = (ms: number, durationMs: number) => Math.min(Math.max(ms, 0), durationMs || Infinity)
