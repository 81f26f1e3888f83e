import { steadyNow } from './steady_clock.ts'

const mostWaitMs = 10_000
/** Less is how clocks are kept right all the time. */
const leastSetMs = 2000

/**
 * Calls at this time of the clock on the wall, at the latest some seconds after a sleep of the machine: a plain timer stands
 * still meanwhile, and can't wait for weeks.
 */
export const callAt = (time: Date, action: () => void, signal: AbortSignal) =>
  callOnce(() => time.getTime() - Date.now(), action, signal)

/** The same by the clock that nobody sets. */
export const callAtSteady = (time: number, action: () => void, signal: AbortSignal) =>
  callOnce(() => time - steadyNow(), action, signal)

function callOnce(left: () => number, action: () => void, signal: AbortSignal) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const leftMs = left()
    if (leftMs > 0) timer = setTimeout(look, Math.min(leftMs, mostWaitMs))
    else action()
  }
  if (signal.aborted) return
  signal.addEventListener('abort', () => clearTimeout(timer), { once: true })
  look()
}

/** Calls some seconds after the clock on the wall has been set, with how far: below 0 it was ahead. */
export function whenSet(action: (byMs: number) => void, signal?: AbortSignal) {
  const difference = () => Date.now() - steadyNow()
  let last = difference()
  const timer = setInterval(() => {
    const byMs = difference() - last
    last += byMs
    if (Math.abs(byMs) >= leastSetMs) action(byMs)
  }, mostWaitMs)
  signal?.addEventListener('abort', () => clearInterval(timer), { once: true })
}
