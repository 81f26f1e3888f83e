const side = 24
const known = new Map<string, 'dark' | 'light' | null>()
let context: CanvasRenderingContext2D | null = null

/** The ground on which the logo can't be seen, if there is one: channels send black letters as well as white ones. */
export function hidingGround(logo: HTMLImageElement): 'dark' | 'light' | null {
  const found = known.get(logo.src)
  if (found !== undefined) return found
  context ??= Object.assign(document.createElement('canvas'), { width: side, height: side }).getContext('2d', {
    willReadFrequently: true,
  })
  if (!context) return null
  context.clearRect(0, 0, side, side)
  context.drawImage(logo, 0, 0, side, side)
  const ground = groundHiding(context.getImageData(0, 0, side, side).data)
  known.set(logo.src, ground)
  return ground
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
