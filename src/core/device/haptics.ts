/** A short tick under the finger. */
export const focusHapticTick = () => vibrate(8)

/** What the user asked for has been done. */
export const playConfirmHaptic = () => vibrate(20)

/** What the user gave is not right. */
export const playRefusalHaptic = () => vibrate([20, 80, 20, 80, 20])

/** Only phones and tablets have something that can tick; others ignore it. */
function vibrate(pattern: number | number[]) {
  if (document.documentElement.dataset.layout === 'television') return
  // Before the first touch the browser refuses, and complains in the log.
  if (navigator.userActivation.hasBeenActive) navigator.vibrate?.(pattern)
}
