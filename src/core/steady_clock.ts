/**
 * A clock in milliseconds that nobody sets, for measuring how long something takes. The system's clock may jump by
 * hours just after the machine has started. This one also goes on while the machine sleeps.
 */
let readMs = () => Date.now()
let startedAt = 0

export const steadyNow = () => startedAt + readMs()

/** The steady time at which the system's clock will show `time`, unless somebody sets that clock meanwhile. */
export const steadyTime = (time: Date) => steadyNow() + time.getTime() - Date.now()

/**
 * Makes `steadyNow` read this clock, which must be one that nobody can set. By default, `steadyNow` goes on from the
 * system's present time. With 0 as `from` it returns the clock's own time: in a page that is the machine's uptime,
 * which goes on after a reload.
 */
export function setSteadyClock(read: () => number, from = Date.now() - read()) {
  startedAt = from
  readMs = read
}
