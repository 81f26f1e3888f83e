import { state } from '../../core/state/container.ts'
import { isRightToLeft } from '../../ui/focus/focus_zone.ts'
import { reducedMotion } from '../../ui/motion/motion.ts'

/** Where the side rail should be: 1 is open, 0 is hidden. Setting this moves the rail. */
export const railRevealTarget = state<0 | 1>('railRevealTarget', 0)

export const railWidth = 280

const frameMs = 16
const longestFrames = 60
const [mass, stiffness, damping] = [1, 500, 28]

/**
 * The positions of a spring on its way, one for each frame, always between 0 and 1. `speed` is how fast it is at the
 * start: with 1, the whole way would take a second.
 */
export function springFrames(from: number, to: number, speed = 0): number[] {
  const frames = [from]
  // Sixteen steps a frame keep the sum close to the spring's true curve.
  const step = frameMs / 1000 / 16
  for (let position = from; frames.length < longestFrames;) {
    for (let i = 0; i < 16; i++) {
      speed += ((stiffness * (to - position) - damping * speed) / mass) * step
      position += speed * step
    }
    frames.push(Math.min(Math.max(position, 0), 1))
    if (Math.abs(to - position) < 0.001 && Math.abs(speed) < 0.05) break
  }
  return [...frames.slice(0, -1), to]
}

/**
 * Moves the rail, and fades the handle that shows while the rail is hidden. The compositor does both, so a list of
 * 50,000 rows beneath is neither laid out nor painted again.
 */
export class RailReveal {
  readonly #rail: HTMLElement
  readonly #handle: HTMLElement | null
  #frames: readonly number[] = [0]
  #animations: Animation[] = []

  constructor(rail: HTMLElement, handle: HTMLElement | null) {
    this.#rail = rail
    this.#handle = handle
    this.moveTo(0)
  }

  /** How much of the rail shows, 0 to 1. */
  get progress(): number {
    const at = Number(this.#animations[0]?.currentTime ?? Infinity) / frameMs
    return this.#frames[Math.min(Math.round(at), this.#frames.length - 1)]!
  }

  moveTo(progress: number) {
    this.#stop()
    this.#frames = [progress]
    Object.assign(this.#rail.style, railStyle(progress))
    if (this.#handle) Object.assign(this.#handle.style, handleStyle(progress))
  }

  springTo(target: 0 | 1, speed = 0) {
    const frames = springFrames(this.progress, target, speed)
    this.moveTo(target)
    if (reducedMotion()) return
    this.#frames = frames
    const duration = (frames.length - 1) * frameMs
    this.#animations = [this.#rail.animate(frames.map(railStyle), duration)]
    if (this.#handle) this.#animations.push(this.#handle.animate(frames.map(handleStyle), duration))
  }

  #stop() {
    for (const animation of this.#animations) animation.cancel()
    this.#animations = []
  }
}

const railStyle = (progress: number) => ({
  transform: `translateX(${(isRightToLeft() ? 1 : -1) * (1 - progress) * 100}%)`,
})
const handleStyle = (progress: number) => ({ opacity: `${1 - progress}` })
