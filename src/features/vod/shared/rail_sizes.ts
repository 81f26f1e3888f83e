import { isNarrowLandscape, isNarrowPortrait, type LayoutScreen } from '../../../core/device/layout.ts'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { useShellContentHeight } from '../../../ui/layout/shell_bottom.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { televisionCanvasScale } from '../../../ui/theme/theme.ts'

const gap = 24

/**
 * A television shows up to ten posters, and fewer but larger ones where there are no more; so few that they would be
 * higher than their place aren't enlarged further. On phones a part of the next one tells that there is more.
 */
export function posterTileWidth(screen: LayoutScreen, count: number, lowRoom = Infinity): number {
  const room = screen.width / televisionCanvasScale(screen) - 2 * contentSidePadding(screen)
  const fill = (shown: number, gaps: number) => (room - gaps * gap) / shown
  if (isNarrowPortrait(screen)) return between(80, fill(2.6, 1.6), 220)
  if (isNarrowLandscape(screen)) return between(80, ((lowRoom - captionHeight) * 2) / 3, Math.min(fill(2.4, 1.4), 220))
  if (screen.width < 700) return between(130, fill(2.4, 1.4), 260)
  const shown = between(5, count, 10)
  return between(120, fill(shown, shown - 1), 420)
}

/** The card of a film that was begun. */
export const continueCardWidth = (screen: LayoutScreen, lowRoom = Infinity) =>
  isNarrowLandscape(screen) ? between(160, (lowRoom * 16) / 9, 340) : 340

/** One of these widths on the present screen. A phone that lies on its side has no room to spare for a rail's tiles. */
export function useTileWidth(widthOn: (screen: LayoutScreen, lowRoom: number) => number): number {
  const lowRoom = useShellContentHeight() - aroundRail
  return useLayout((screen) => widthOn(screen, lowRoom))
}

const captionHeight = 40
/** The categories' chips, the rail's title, and some space. */
const aroundRail = 44 + 68 + 16

const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))
