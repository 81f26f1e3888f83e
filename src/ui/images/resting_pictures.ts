// While a key is held or a finger flings a list, rows fly past. Their pictures wait until the list rests, and most of
// them are never loaded.
const waiting = new Set<() => void>()
const restMs = 150
let resting: ReturnType<typeof setTimeout> | undefined
let listening = false

function release() {
  resting = undefined
  for (const load of waiting) load()
  waiting.clear()
}

function hold() {
  clearTimeout(resting)
  resting = setTimeout(release, restMs)
}

function listen() {
  listening = true
  const options = { capture: true, passive: true }
  window.addEventListener('keydown', ({ key }) => key.startsWith('Arrow') && hold(), options)
  window.addEventListener('wheel', hold, options)
  // Scrolling delays pictures only while a finger is in use. Keys scroll too, but the pictures of a page that opens by
  // key are wanted at once.
  window.addEventListener('scroll', () => document.documentElement.dataset.highlight === 'touch' && hold(), options)
}

/** Calls `load` at once, or as soon as the list that moves just now rests. The returned function calls it off. */
export function whenMotionRests(load: () => void): () => void {
  if (!listening) listen()
  if (resting === undefined) load()
  else waiting.add(load)
  return () => waiting.delete(load)
}
