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
 * Makes `steadyNow` read this clock, which must be one that nobody can set. By default, its times go on from the
 * system's present time. A page gives 0 as `from`: its times are the machine's uptime, so that they go on after a
 * reload.
 */
export function setSteadyClock(read: () => number, from = Date.now() - read()) {
  startedAt = from
  readMs = read
}
