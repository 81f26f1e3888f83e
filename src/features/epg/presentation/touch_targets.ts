import type { TilePlace } from '../../../ui/lists/rows_across.ts'

const least = 44

/**
 * Where a finger hits the tiles that are narrower than 44 pixels; null for wider ones. A narrow tile takes the free
 * space beside it and what its wide neighbours can spare. Two narrow ones share what lies between them.
 */
export function touchTargets(places: readonly TilePlace[], row: TilePlace): (TilePlace | null)[] {
  const touched = places.map(({ start, end }) => {
    const inset = Math.min(2, (end - start) / 2)
    return { start: start + inset, end: end - inset }
  })
  const widthOf = ({ start, end }: TilePlace) => end - start
  const isNarrow = (at: number) => at in touched && widthOf(touched[at]!) < least
  const spareOf = (at: number) => (widthOf(touched[at]!) - least) / (isNarrow(at - 1) && isNarrow(at + 1) ? 2 : 1)
  /** The room up to the neighbouring tile. If that tile is wide, what it can spare is added. */
  const roomTo = (neighbour: number, gap: number) =>
    isNarrow(neighbour) ? Math.max(0, gap) / 2 : Math.max(0, gap) + spareOf(neighbour)
  return touched.map((tile, at) => {
    if (!isNarrow(at)) return null
    const before = at === 0 ? tile.start - row.start : roomTo(at - 1, tile.start - touched[at - 1]!.end)
    const behind = at === touched.length - 1 ? row.end - tile.end : roomTo(at + 1, touched[at + 1]!.start - tile.end)
    const need = least - widthOf(tile)
    const half = { left: Math.min(need / 2, before), right: Math.min(need / 2, behind) }
    const left = half.left + Math.min(need - half.left - half.right, before - half.left)
    const right = half.right + Math.min(need - left - half.right, behind - half.right)
    return { start: tile.start - left, end: tile.end + right }
  })
}
