/**
 * Calls the listener whenever the user presses a key, touches the screen or turns the mouse wheel, before the page
 * reacts. Screens then give up a move of the focus that they had planned. The returned function ends the listening.
 */
export function whenUserActs(listener: (act: Event) => void): () => void {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  for (const act of ['keydown', 'pointerdown', 'wheel']) window.addEventListener(act, listener, options)
  return () => listening.abort()
}
