/** A short tick under the finger. Only phones and tablets have something that can tick; others ignore it. */
export function focusHapticTick() {
  if (document.documentElement.dataset.layout === 'television') return
  // Before the first touch the browser refuses, and complains in the log.
  if (navigator.userActivation.hasBeenActive) navigator.vibrate?.(8)
}
