const mostWaitMs = 10_000

/**
 * Calls at this time of the clock on the wall, at the latest some seconds after a sleep of the machine: a plain timer stands
 * still meanwhile, and can't wait for weeks.
 */
export function callAt(time: Date, action: () => void, signal: AbortSignal) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    const leftMs = time.getTime() - Date.now()
    if (leftMs > 0) timer = setTimeout(look, Math.min(leftMs, mostWaitMs))
    else action()
  }
  if (signal.aborted) return
  signal.addEventListener('abort', () => clearTimeout(timer), { once: true })
  look()
}

/** Calls some seconds after the clock on the wall has been set back. */
export function whenSetBack(action: () => void, signal: AbortSignal) {
  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    if (now < last) action()
    last = now
  }, mostWaitMs)
  signal.addEventListener('abort', () => clearInterval(timer), { once: true })
}
