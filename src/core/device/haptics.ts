/** A short vibration when the focus moves under the finger. */
export const focusHapticTick = () => vibrate(8)

/** A longer vibration: what the user asked for has been done. */
export const playConfirmHaptic = () => vibrate(20)

/** Three vibrations: what the user entered is wrong. */
export const playRefusalHaptic = () => vibrate([20, 80, 20, 80, 20])

/** Vibrates phones and tablets. Other devices ignore it. */
function vibrate(pattern: number | number[]) {
  if (document.documentElement.dataset.layout === 'television') return
  // Before the user's first touch the browser refuses to vibrate, and writes a warning.
  if (navigator.userActivation.hasBeenActive) navigator.vibrate?.(pattern)
}
