/** How a picture is converted on a machine that is too slow for all of it. */
export interface Relief {
  /** The picture's codec, as in `decodes`. */
  readonly codec: string
  /** 1 makes the picture smaller. 2 also leaves out pictures that no other picture needs, often every second one. */
  readonly level: 0 | 1 | 2
}

/** The codecs for which this machine was too slow, and when that was noticed. */
const slowCodecs = new Map<string, { readonly relief: Relief; readonly atMs: number }>()
/** How long the machine counts as too slow for a codec. It may only have been busy. */
const slowForMs = 30 * 60_000

export function reliefFor(codec: string): Relief {
  const slow = slowCodecs.get(codec)
  return slow && performance.now() - slow.atMs < slowForMs ? slow.relief : { codec, level: 0 }
}

/** Notes that the machine is too slow in spite of this relief. False if there is no greater one. */
export function addRelief({ codec, level }: Relief): boolean {
  if (level === 2) return false
  // Another stream may have noticed it before.
  if (reliefFor(codec).level <= level) {
    slowCodecs.set(codec, { relief: { codec, level: level === 0 ? 1 : 2 }, atMs: performance.now() })
  }
  return true
}
