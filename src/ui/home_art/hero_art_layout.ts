/** How the art of a home section is laid out around its text: the plates or posters, and the band below the text. */
export interface HeroArtLayout {
  /** The text is at most this part of the width. */
  readonly textWidthFraction: number
  /** How far the text may rise above the top edge when the art needs room. */
  readonly maxLift: number
  /** The height that the art wants below the text. */
  readonly artHeadroom: number
  /** How far the background reaches beyond the box of the text and the art, on each side. */
  readonly stageBleed: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
}

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Rect extends Size {
  readonly left: number
  readonly top: number
}

export type HeroArtKind = { readonly kind: 'plates' } | { readonly kind: 'fan'; count: number; overlap: number }

const gap = 8
/** How far the art may reach beyond each side of the box. */
const sideBleed = 8

/**
 * Places the text, the band below it and the pieces of art, all relative to the box. Art that has no room is left out.
 */
export function placeHeroArt({
  box,
  text,
  layout,
  art,
  mirrored,
}: {
  box: Size
  text: Size
  layout: HeroArtLayout
  art: HeroArtKind
  mirrored: boolean
}): { text: Rect; band: Rect; art: Rect[] } {
  const below = box.height - text.height - gap
  const { artHeadroom, maxLift } = layout
  const lift = artHeadroom <= below ? 0 : clamp((artHeadroom - below) / 2, 0, maxLift)
  const textPlace = { left: mirrored ? box.width - text.width : 0, top: -lift, ...text }
  const bandTop = text.height - lift + gap

  const area = { width: box.width + 2 * sideBleed, height: box.height + 2 * lift - 4 }
  // The art is worked out for left-to-right texts and reflected at the end.
  const textInArea = { left: sideBleed, top: 0, ...text }
  const placed =
    art.kind === 'plates' ? placePlates(area, text.height) : placeFan(area, textInArea, art.count, art.overlap)
  return {
    text: textPlace,
    band: { left: 0, top: bandTop, width: box.width, height: Math.max(0, box.height + lift - bandTop) },
    art: placed.map((rect) => ({
      ...rect,
      left: (mirrored ? area.width - rect.left - rect.width : rect.left) - sideBleed,
      top: rect.top - lift,
    })),
  }
}

const plateScales = [1, 0.96, 1.04, 1, 1, 1.06, 1, 1.04]
const columnDrops = [0.5, 0, 1, 1.5]

/** Places the plates in two rows of four that overlap a little, at the bottom of the area. */
function placePlates(area: Size, textBottom: number): Rect[] {
  const space = area.height - textBottom - gap
  let width = (area.width + 18) / 4
  let height = (space - 9) / 1.78
  if (width <= 0 || height <= 0) return []
  height = Math.min(height, width)
  width = Math.min(width, 1.6 * height)
  const left = (area.width - (4 * width - 18)) / 2
  const top = textBottom + gap + Math.max(0, space - (1.78 * height + 9))
  return plateScales.map((plateScale, i) => {
    const column = i % 4
    const row = Math.floor(i / 4)
    const scale = (row === 0 ? 0.96 : 1) * plateScale
    const size = { width: width * scale, height: height * scale }
    return {
      ...size,
      left: clamp(left + column * (width - 6) + (width - size.width) / 2, 0, Math.max(0, area.width - size.width)),
      top: top + row * 0.78 * height + columnDrops[column]! * 6 + height - size.height,
    }
  })
}

/** Places posters side by side, the first in the middle: beside the text when they fit there, else below it. */
function placeFan(area: Size, text: Rect, count: number, overlap: number): Rect[] {
  const slots = [0, 1, -1, 2, -2].slice(0, count)
  const textFloor = text.top + text.height + gap
  if (slots.length === 0 || area.width <= 0 || area.height <= 0) return []
  const beside = { top: 0, left: text.left + text.width + gap, smallest: 15 }
  const underneath = { top: textFloor, left: 0, smallest: 1 }
  for (const { top, left, smallest } of [beside, underneath]) {
    const height = area.height - top
    if (height <= 0) continue
    for (let twentieth = 20; twentieth >= smallest; twentieth--) {
      const placed = tryFan({ area, slots, overlap, left, textFloor, height: (height * twentieth) / 20 })
      if (placed) return placed
    }
  }
  return []
}

interface FanAttempt {
  area: Size
  slots: number[]
  overlap: number
  /**
   * The right edge of the text, or 0 for posters below the text. Posters higher than the room below the text must stand
   * to the right of this edge.
   */
  left: number
  textFloor: number
  height: number
}

function tryFan({ area, slots, overlap, left, textFloor, height }: FanAttempt): Rect[] | null {
  const roomBelowText = area.height - textFloor
  // Side posters that would cover the text are shortened to the room below it.
  const shortened = new Set<number>()
  for (let round = 0; round < 4; round++) {
    const heights = new Map(
      slots.map((slot) => {
        const full = height * [1, 0.9, 0.76][Math.abs(slot)]!
        return [slot, shortened.has(slot) ? Math.min(full, roomBelowText) : full]
      }),
    )
    if (slots.some((slot) => slot !== 0 && heights.get(slot)! < 0.32 * height)) return null
    const widthOf = (slot: number) => (heights.get(slot)! * 2) / 3
    const centres = new Map([[0, 0]])
    for (const side of [1, -1]) {
      let edge = widthOf(0) / 2
      for (const slot of [side, 2 * side].filter((one) => slots.includes(one))) {
        const width = widthOf(slot)
        edge -= width * (shortened.has(slot) ? Math.min(0.15, overlap) : overlap)
        centres.set(slot, side * (edge + width / 2))
        edge += width
      }
    }
    const leftEdge = Math.min(...slots.map((slot) => centres.get(slot)! - widthOf(slot) / 2))
    const rightEdge = Math.max(...slots.map((slot) => centres.get(slot)! + widthOf(slot) / 2))
    const centre = Math.max(area.width / 2 - (leftEdge + rightEdge) / 2, left + widthOf(0) / 2, -leftEdge)
    if (centre + rightEdge > area.width + 1e-6) return null
    const placed = slots.map((slot) => ({
      left: centre + centres.get(slot)! - widthOf(slot) / 2,
      top: area.height - heights.get(slot)!,
      width: widthOf(slot),
      height: heights.get(slot)!,
    }))
    const covering = slots.filter(
      (slot, i) => slot !== 0 && !shortened.has(slot) && placed[i]!.left < left && placed[i]!.height > roomBelowText,
    )
    if (covering.length === 0) return placed
    for (const slot of covering) shortened.add(slot)
  }
  return null
}

export const clamp = (value: number, lowest: number, highest: number) => Math.min(Math.max(value, lowest), highest)
