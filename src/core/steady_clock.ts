/**
 * For how long something takes. The clock on the wall may be set by hours meanwhile, as when a machine has just started; this
 * one begins where that stood, and then goes on by itself, also while the machine sleeps.
 */
let readMs = () => Date.now()
let startedAt = 0

export const steadyNow = () => startedAt + readMs()

/** When the clock on the wall will show this time, unless somebody sets it. */
export const steadyTime = (time: Date) => steadyNow() + time.getTime() - Date.now()

/** For who has such a clock. A page, which may be loaded anew, counts from where that of the machine does: 0. */
export function setSteadyClock(read: () => number, from = Date.now() - read()) {
  startedAt = from
  readMs = read
}
