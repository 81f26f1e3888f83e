import { isNarrowLandscape, isNarrowPortrait, type LayoutScreen } from '../../../core/device/layout.ts'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { useShellContentHeight } from '../../../ui/layout/shell_bottom.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { televisionCanvasScale } from '../../../ui/theme/theme.ts'

const gap = 24

/** The height of the large picture above a section's titles. Phones have none. */
export const heroHeight = (screen: LayoutScreen) => heightBy(screen, 0.45, 320)
/** The height of the large picture while a single category is open. */
export const lowHeroHeight = (screen: LayoutScreen) => heightBy(screen, 0.3, 260)

const heightBy = (screen: LayoutScreen, part: number, least: number) => Math.max(part * canvasHeight(screen), least)
const canvasHeight = (screen: LayoutScreen) => screen.height / televisionCanvasScale(screen)

/**
 * The width of a rail's posters. A television shows up to ten, and fewer but larger ones if the rail has no more, as
 * long as they fit below the large picture with their heading. On phones, a part of the next poster tells that there
 * are more.
 */
export function posterTileWidth(screen: LayoutScreen, count: number, lowRoom = Infinity): number {
  const room = screen.width / televisionCanvasScale(screen) - 2 * contentSidePadding(screen)
  const fill = (shown: number, gaps: number) => (room - gaps * gap) / shown
  if (isNarrowPortrait(screen)) return between(80, fill(2.6, 1.6), 220)
  if (isNarrowLandscape(screen)) return between(80, ((lowRoom - captionHeight) * 2) / 3, Math.min(fill(2.4, 1.4), 220))
  if (screen.width < 700) return between(130, fill(2.4, 1.4), 260)
  const shown = between(5, count, 10)
  const highest = canvasHeight(screen) - heroHeight(screen) - headingHeight
  return between(120, fill(shown, shown - 1), highest / heightWithFocus)
}

/** The width of a begun film's card. */
export const continueCardWidth = (screen: LayoutScreen, lowRoom = Infinity) =>
  isNarrowLandscape(screen) ? between(160, (lowRoom * 16) / 9, 340) : 340

/**
 * The width of a rail's tiles on the present screen. `widthOn` works it out; its `lowRoom` is the height for the tiles
 * on a phone held sideways.
 */
export function useTileWidth(widthOn: (screen: LayoutScreen, lowRoom: number) => number): number {
  const lowRoom = useShellContentHeight() - aroundRail
  return useLayout((screen) => widthOn(screen, lowRoom))
}

const captionHeight = 40
const headingHeight = 102
/** The height of a poster divided by its width, with room to grow under the focus. */
const heightWithFocus = 1.6
/** The height that a rail's tiles can't use: that of the categories, the rail's heading and some space. */
const aroundRail = 60 + 68 + 16

const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))
