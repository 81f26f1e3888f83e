/**
 * A clock in milliseconds that nobody sets, for measuring how long something takes. The system's clock may be set by
 * hours just after the machine has started. This one also goes on while the machine sleeps.
 */
let readMs = () => Date.now()
let startedAt = 0

export const steadyNow = () => startedAt + readMs()

/** The steady time at which the system's clock will show `time`, unless somebody sets that clock meanwhile. */
export const steadyTime = (time: Date) => steadyNow() + time.getTime() - Date.now()

/**
 * Replaces `Date.now()` by a clock that nobody sets. It starts at the present time, but in a page at the machine's own
 * uptime (`from` = 0), so that a reloaded page goes on with the same times.
 */
export function setSteadyClock(read: () => number, from = Date.now() - read()) {
  startedAt = from
  readMs = read
}
