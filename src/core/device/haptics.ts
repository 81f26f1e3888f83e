/** A short tick under the finger. Only phones and tablets have something that can tick; others ignore it. */
export function focusHapticTick() {
  if (document.documentElement.dataset.layout !== 'television') navigator.vibrate?.(8)
}
