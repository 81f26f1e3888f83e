/**
 * Calls the listener at each key, touch and turn of the wheel, before that takes effect. The program then gives up
 * moving the focus, since the user is moving it himself. The returned function stops this.
 */
export function whenUserActs(listener: () => void): () => void {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  for (const act of ['keydown', 'pointerdown', 'wheel']) window.addEventListener(act, listener, options)
  return () => listening.abort()
}
