// While a key is held or a finger flings a list, rows fly past. Their pictures wait until it rests, and most are never
// asked for.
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
  // Keys scroll too, but what they reveal when a page opens is wanted at once.
  window.addEventListener('scroll', () => document.documentElement.dataset.highlight === 'touch' && hold(), options)
}

/** Runs at once, or when what moves just now rests. Gives a way to call it off. */
export function whenMotionRests(load: () => void): () => void {
  if (!listening) listen()
  if (resting === undefined) load()
  else waiting.add(load)
  return () => waiting.delete(load)
}
