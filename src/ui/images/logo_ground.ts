const side = 24
const known = new Map<string, 'dark' | 'light' | null>()
let context: CanvasRenderingContext2D | null = null

/**
 * Calls `tell` if a logo can't be seen on a dark or on a light background: some channels send black letters, others
 * white ones. For a logo that was examined before, `tell` is called at once.
 */
export function findHidingGround(address: string, tell: (ground: 'dark' | 'light') => void) {
  const found = known.get(address)
  if (found) tell(found)
  if (found !== undefined) return
  look(address)
    .then((ground) => {
      known.set(address, ground)
      if (ground) tell(ground)
    })
    .catch(() => {}) // a logo that is gone from the browser's cache is taken to be visible
}

/** Reads the logo as a file, which the browser decodes outside the page's thread: a large logo would hold that up. */
async function look(address: string) {
  const file = await (await fetch(address)).blob()
  const picture = await createImageBitmap(file, { resizeWidth: side, resizeHeight: side })
  context ??= Object.assign(document.createElement('canvas'), { width: side, height: side }).getContext('2d', {
    willReadFrequently: true,
  })!
  context.clearRect(0, 0, side, side)
  context.drawImage(picture, 0, 0)
  picture.close()
  return groundHiding(context.getImageData(0, 0, side, side).data)
}

/** Tells the background on which a logo can't be seen. `pixels` holds red, green, blue and opacity in turn. */
export function groundHiding(pixels: ArrayLike<number>): 'dark' | 'light' | null {
  let [seen, dark, light] = [0, 0, 0]
  for (let i = 0; i < pixels.length; i += 4) {
    if (pixels[i + 3]! < 96) continue
    seen++
    const [red, green, blue] = [pixels[i]! / 255, pixels[i + 1]! / 255, pixels[i + 2]! / 255]
    const luminance = 0.2126 * red ** 2.2 + 0.7152 * green ** 2.2 + 0.0722 * blue ** 2.2
    if (luminance < 0.08) dark++
    else if (luminance > 0.6) light++
  }
  // A logo that fills its whole square brings a background of its own.
  if (seen > 0.95 * (pixels.length / 4)) return null
  if (dark > 0.6 * seen) return 'dark'
  return light > 0.6 * seen ? 'light' : null
}
