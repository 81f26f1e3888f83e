/**
 * Tells of each key, touch and turn of the wheel before it does anything: whoever is under way isn't carried to where the
 * program was about to put the focus. Ends with the returned function.
 */
export function whenUserActs(listener: () => void): () => void {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  for (const act of ['keydown', 'pointerdown', 'wheel']) window.addEventListener(act, listener, options)
  return () => listening.abort()
}
