import {
  isNarrowLandscape,
  isNarrowLayout,
  isNarrowPortrait,
  type LayoutScreen,
} from '../../../../core/device/layout.ts'
import type { DisplayCutout } from '../../../../platform/contracts.ts'
import type { Size } from '../../../../ui/home_art/hero_art_layout.ts'
import { isUpright, type LayoutMetrics } from '../../../../ui/layout/layout_metrics.tsx'

/** The smallest sizes at which words can be read from the sofa. */
const lowest = {
  clockSize: 26,
  badgeTextSize: 9,
  wordmarkSize: 26,
  buttonGlyphSize: 16,
  actionTextSize: 14,
  titleSize: 30,
  tileMetaSize: 10,
  captionTextSize: 11,
} satisfies Partial<LayoutMetrics>

/** Sizes that grow with the width of the page, each with its lowest value. */
const ofWidth = { pageInset: 24, tileGap: 12, railWidth: 200 } satisfies Partial<LayoutMetrics>

/** Sizes of what stands in the rail. */
const ofRail = ['actionPaddingInline', 'actionPaddingBlock', 'actionGlyphSize', 'actionGap', 'actionTextSize']

/** Makes the hub fill the screen: the tiles take what the bars leave, and what is in the tiles grows with them. */
export function fitHomeMetrics(metrics: LayoutMetrics, { width, height }: Size): LayoutMetrics {
  const { topBarHeight, topBarGap, pageInsetTop, pageInsetBottom, tileBandGapBelow, railWidth } = metrics
  const room = Math.max(0, height - pageInsetTop - topBarHeight - topBarGap - pageInsetBottom - tileBandGapBelow)
  const band = Math.min(room, Math.max(240, Math.min((room * 620) / 904, 620)))
  const factor = band / metrics.tileBandHeight
  const share = Math.min(1, width / 1920)
  if (factor === 1 && share === 1) return metrics
  const railFactor = Math.min(factor, Math.max(ofWidth.railWidth / railWidth, share))
  const fixed = new Set<string>(['pageInsetTop', 'pageInsetBottom', 'topBarHeight', 'topBarGap'])
  const sizes = Object.entries(metrics).map(([name, size]) => {
    if (typeof size === 'boolean' || fixed.has(name)) return [name, size]
    if (name in ofWidth) return [name, Math.max(ofWidth[name as keyof typeof ofWidth], size * share)]
    const own = size * (ofRail.includes(name) ? railFactor : factor)
    return [name, Math.max(lowest[name as keyof typeof lowest] ?? 0, own)]
  })
  return Object.fromEntries(sizes) as LayoutMetrics
}

/** Whether the shortcuts stand in a rail beside the tiles, rather than below them. */
export const hasHomeRail = (screen: LayoutScreen) => !isNarrowLayout(screen) && !isUpright(screen)

/**
 * The space around a phone's hub, besides the hub's own inset. Both sides are the same, so that the hub stays in the
 * middle when a camera takes up one side.
 */
export function phoneMargins(
  screen: LayoutScreen,
  cutout: DisplayCutout,
): { inline: number; top: number; bottom: number } {
  const clear = (least: number, ...edges: number[]) =>
    Math.max(least, ...edges.map((depth) => (depth > 0 ? depth + 8 : 0)))
  const { left, right, top, bottom } = cutout
  if (isNarrowLandscape(screen)) {
    const block = clear(16, top, bottom) - 12
    return { inline: clear(32, left, right) - 16, top: block, bottom: block }
  }
  if (isNarrowPortrait(screen))
    return {
      inline: clear(20, left, right) - 16,
      top: clear(20, top) - 12,
      bottom: clear(20, left, right, bottom) - 12,
    }
  return { inline: 0, top: 0, bottom: 0 }
}
