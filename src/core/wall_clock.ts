import { steadyNow } from './steady_clock.ts'

const mostWaitMs = 10_000
/** Smaller changes of the system's clock are ignored: machines correct their clocks a little all the time. */
const leastSetMs = 2000

/**
 * Calls `action` when the system's clock shows `time`. If the machine is asleep by then, `action` is called some
 * seconds after it wakes up. A plain timer stands still while the machine sleeps, and can't wait for weeks.
 */
export const callAt = (time: Date, action: () => void, signal: AbortSignal) =>
  callOnce(() => time.getTime() - Date.now(), action, signal)

/** Calls `action` at a time of `steadyNow`, the clock that nobody sets. */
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

/**
 * Calls `action` some seconds after somebody has set the system's clock, with the change in milliseconds: negative if
 * the clock was ahead.
 */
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
