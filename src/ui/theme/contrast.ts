/** The contrast between two colours, written as `#rrggbb`: 1 to 21. Text needs 4.5. */
export function contrastRatio(a: string, b: string): number {
  const [darker, lighter] = [luminance(a), luminance(b)].toSorted((one, other) => one - other) as [number, number]
  return (lighter + 0.05) / (darker + 0.05)
}

/** Mixes the given share of the second colour into the first. */
export function mixColours(a: string, b: string, share: number): string {
  const other = channels(b)
  const mixed = channels(a).map((channel, i) => Math.round(channel + (other[i]! - channel) * share))
  return `#${mixed.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}

const channels = (colour: string) => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16))

function luminance(colour: string): number {
  const [red, green, blue] = channels(colour).map((channel) => {
    const part = channel / 255
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  }) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
