import { clamp, type Size } from './hero_art_layout.ts'

export interface ChannelLogo {
  readonly logo: string | null
  readonly name: string
}

/** Lays out a wall of logos: its rows, the size of its cells, and how many logos it shows (`count`). */
export function placeLogoWall({ width, height }: Size, logos: number) {
  const wanted = clamp((width / 5.5 - 6) / 1.05, 38, 92)
  const rows = clamp(Math.floor((height + 6) / (wanted + 6)), 1, 8)
  const cell = clamp((height - (rows - 1) * 6) / rows, 38, 92)
  const columns = clamp(Math.ceil((width + 6) / (0.72 * cell + 6)), 1, 12)
  return { rows, cell, count: Math.min(columns * rows, 40, logos) }
}

/** The size of a logo in its cell. Wide logos are lower, so that all of them look about equally large. */
export function logoSize(cell: number, aspect: number): Size {
  const shape = clamp(aspect, 0.74, 2.4)
  const height = Math.min(cell, cell * Math.sqrt(0.9 / shape))
  return { width: height * shape, height }
}

/** Swaps one of the first `inView` numbers with one that is out of view. The very first number stays. */
export function swapOneIn(order: number[], inView: number): number[] {
  if (inView < 2 || inView >= order.length) return order
  const out = 1 + Math.floor(Math.random() * (inView - 1))
  const back = inView + Math.floor(Math.random() * (order.length - inView))
  return order.with(out, order[back]!).with(back, order[out]!)
}
