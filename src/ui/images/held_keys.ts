// While a key is held, rows fly past. Their pictures wait until it rests, and most are never asked for.
const waiting = new Set<() => void>()
let resting: ReturnType<typeof setTimeout> | undefined

function release() {
  resting = undefined
  for (const load of waiting) load()
  waiting.clear()
}

let listening = false

function listen() {
  listening = true
  window.addEventListener(
    'keydown',
    ({ repeat }) => {
      if (!repeat) return
      clearTimeout(resting)
      resting = setTimeout(release, 150)
    },
    { capture: true },
  )
}

/** Runs at once, or when the key that is held just now rests. Gives a way to call it off. */
export function whenKeysRest(load: () => void): () => void {
  if (!listening) listen()
  if (resting === undefined) load()
  else waiting.add(load)
  return () => waiting.delete(load)
}
