const side = 24
const known = new Map<string, 'dark' | 'light' | null>()
let context: CanvasRenderingContext2D | null = null

/**
 * Tells the ground on which a logo can't be seen, if there is one: channels send black letters as well as white ones. At once,
 * where that is known.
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
    .catch(() => {}) // it is gone from the browser's memory, and may be seen
}

/** As a file the browser unpacks it beside the page, which a large logo would hold up. */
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

/** Of pixels as red, green, blue and opacity. */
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
  // One that fills its place has a ground of its own.
  if (seen > 0.95 * (pixels.length / 4)) return null
  if (dark > 0.6 * seen) return 'dark'
  return light > 0.6 * seen ? 'light' : null
}
