import { provider, type Ref } from '../../core/state/container.ts'

/** Durations and curves of all animations. `calmMotion` is used when the platform asks for less motion. */
export interface MotionSpec {
  readonly shortMs: number
  readonly mediumMs: number
  readonly emphasisedCurve: string
  readonly standardCurve: string
  readonly springCurve: string
  readonly reduced: boolean
}

export const standardMotion: MotionSpec = {
  shortMs: 150,
  mediumMs: 220,
  emphasisedCurve: 'cubic-bezier(0.23, 1, 0.32, 1)',
  standardCurve: 'cubic-bezier(0.215, 0.61, 0.355, 1)',
  springCurve: springCurve({ stiffness: 500, damping: 28, seconds: 0.15 }),
  reduced: false,
}

const calmMotion: MotionSpec = {
  shortMs: 100,
  mediumMs: 100,
  emphasisedCurve: 'linear',
  standardCurve: 'linear',
  springCurve: 'linear',
  reduced: true,
}

const query = typeof matchMedia === 'function' ? matchMedia('(prefers-reduced-motion: reduce)') : null
/**
 * Whether the platform asks for less motion. Kept here, since asking the query makes the browser lay out the page, and
 * each key asks.
 */
let wanted = query?.matches ?? false
query?.addEventListener('change', ({ matches }) => (wanted = matches))
let forced: boolean | null = null

/** Whether the platform asks for less motion, for code that has to follow a change while the program runs. */
export const calmWish = provider('calmWish', (ref: Ref<boolean>): boolean => {
  const follow = () => ref.set(reducedMotion())
  query?.addEventListener('change', follow)
  ref.onDispose(() => query?.removeEventListener('change', follow))
  return reducedMotion()
})

/**
 * Acts as if the platform had asked for reduced motion, or for none; null follows the platform again. For the gallery
 * and tests.
 */
export function forceReducedMotion(reduced: boolean | null) {
  forced = reduced
}

export const reducedMotion = (): boolean => forced ?? wanted

export const motionOf = (): MotionSpec => (reducedMotion() ? calmMotion : standardMotion)

/** The longest time that a page, popup or step takes to come or go. */
const longestMoveMs = 320

/**
 * Ends the transitions of all pages and popups at once. Otherwise a finger would tap something that is just passing by,
 * or nothing.
 */
export function finishMoves() {
  for (const animation of document.getAnimations())
    if (Number(animation.effect?.getComputedTiming().endTime) <= longestMoveMs) animation.finish()
}

/** The movement of a spring in its first `seconds`, scaled to lead from 0 to 1, as a CSS curve. */
function springCurve({ stiffness, damping, seconds }: { stiffness: number; damping: number; seconds: number }) {
  // An underdamped spring of mass 1 that starts at rest.
  const decay = damping / 2
  const frequency = Math.sqrt(stiffness - decay * decay)
  const position = (t: number) =>
    1 - Math.exp(-decay * t) * (Math.cos(frequency * t) + (decay / frequency) * Math.sin(frequency * t))
  const end = position(seconds)
  const steps = Array.from({ length: 13 }, (_, i) => (position((seconds * i) / 12) / end).toFixed(4))
  return `linear(${steps.join(', ')})`
}
