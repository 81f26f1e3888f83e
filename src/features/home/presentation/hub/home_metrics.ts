import { isNarrowLandscape, isNarrowPortrait, type LayoutScreen } from '../../../../core/device/layout.ts'
import type { DisplayCutout } from '../../../../platform/contracts.ts'
import type { LayoutMetrics } from '../../../../ui/layout/layout_metrics.tsx'

/** Below these, words can't be read from the sofa. */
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

/** The hub of a television fills its height: the tiles take what the bars leave, and what is in them grows with them. */
export function fitHomeMetrics(metrics: LayoutMetrics, height: number): LayoutMetrics {
  const { topBarHeight, topBarGap, pageInsetTop, pageInsetBottom, tileBandGapBelow } = metrics
  const room = Math.max(0, height - pageInsetTop - topBarHeight - topBarGap - pageInsetBottom - tileBandGapBelow)
  const band = Math.min(room, Math.max(240, Math.min((room * 620) / 904, 620)))
  const factor = band / metrics.tileBandHeight
  if (factor === 1) return metrics
  const fixed = new Set<string>([
    'pageInset',
    'pageInsetTop',
    'pageInsetBottom',
    'topBarHeight',
    'topBarGap',
    'railWidth',
  ])
  const sizes = Object.entries(metrics).map(([name, size]) => [
    name,
    typeof size === 'boolean' || fixed.has(name)
      ? size
      : Math.max(lowest[name as keyof typeof lowest] ?? 0, size * factor),
  ])
  return Object.fromEntries(sizes) as LayoutMetrics
}

/**
 * What a phone's hub keeps free around itself, besides its own inset. Both sides are the same, so that it stays in the
 * middle beside a camera.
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
