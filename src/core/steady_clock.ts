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
 * Sets the clock to read, which must be one that nobody can set. Its times begin at the present time. A page begins at
 * 0 instead and so counts in the machine's uptime, which stays the same when the page is reloaded.
 */
export function setSteadyClock(read: () => number, from = Date.now() - read()) {
  startedAt = from
  readMs = read
}
