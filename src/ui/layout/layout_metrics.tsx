import { createContext, use, type ReactNode } from 'react'
import { isNarrowLayout, isNarrowPortrait, isTvLayout, type LayoutScreen } from '../../core/device/layout.ts'
import { useLayout } from '../theme/screen.ts'
import { televisionCanvasScale } from '../theme/theme.ts'

/** Sizes in logical pixels: on phones, on tablets of modest height, on televisions and large tablets. */
const sizes = {
  pageInset: [16, 20, 64],
  pageInsetTop: [12, 12, 36],
  pageInsetBottom: [12, 14, 28],
  titleSize: [26, 30, 52],
  badgeTextSize: [9, 9, 14],
  clockSize: [22, 26, 52],

  // Square buttons with an icon.
  buttonSize: [32, 32, 64],
  buttonGlyphSize: [16, 16, 22],

  // Buttons with an icon and a label in large type.
  actionPaddingInline: [16, 16, 24],
  actionPaddingBlock: [6, 7, 22],
  actionGlyphSize: [20, 20, 26],
  actionGap: [12, 12, 18],
  actionTextSize: [12, 14, 24],

  // The home hub.
  topBarHeight: [44, 40, 72],
  topBarGap: [10, 10, 10],
  wordmarkSize: [22, 26, 52],
  tileBandHeight: [232, 286, 620],
  tileBandGapBelow: [0, 30, 30],
  tileGap: [12, 14, 28],
  railWidth: [200, 200, 320],
  railEntryGap: [2, 8, 16],
  captionPadding: [13, 11, 18],
  captionTextSize: [12, 12, 16],

  // The home hub's tiles, and the art in them.
  tileArtHeight: [104, 157, 354],
  tileInset: [16, 16, 28],
  tileInsetTop: [10, 14, 20],
  tileInsetBottom: [12, 18, 26],
  tileTitleGap: [6, 8, 10],
  tileMetaSize: [13, 10, 17],
  artPadding: [12, 12, 22],
  artGap: [3, 3, 6],
} satisfies Record<string, readonly [compact: number, medium: number, television: number]>

export type LayoutMetrics = Readonly<Record<keyof typeof sizes, number>> & {
  /**
   * True where there is room for more than the essential: the date beside the clock, text spread over the height of a
   * tile.
   */
  readonly isSpacious: boolean
}

const column = (index: 0 | 1 | 2) =>
  ({
    ...Object.fromEntries(Object.entries(sizes).map(([name, row]) => [name, row[index]])),
    isSpacious: index === 2,
  }) as LayoutMetrics

export const compactMetrics = column(0)
const mediumMetrics = column(1)
export const televisionMetrics = column(2)

function computeLayoutMetrics(screen: LayoutScreen): LayoutMetrics {
  if (isNarrowLayout(screen)) return compactMetrics
  return !isTvLayout(screen) && screen.height < 900 ? mediumMetrics : televisionMetrics
}

const MetricsContext = createContext<LayoutMetrics | null>(null)

/** Replaces the screen's usual sizes for its children. The home hub does so to fill the room that it has. */
export function LayoutMetricsScope({ metrics, children }: { metrics: LayoutMetrics; children: ReactNode }) {
  return <MetricsContext value={metrics}>{children}</MetricsContext>
}

export function useLayoutMetrics(): LayoutMetrics {
  const ofScreen = useLayout(computeLayoutMetrics)
  return use(MetricsContext) ?? ofScreen
}

/** What is kept free at the top and bottom, since televisions may cut off the edges of the picture. */
export function tvOverscanInset(screen: LayoutScreen): number {
  return isTvLayout(screen) ? (0.025 * screen.height) / televisionCanvasScale(screen) : 0
}

/** Whether the screen is a phone or tablet held upright, or a window of that shape. */
export const isUpright = (screen: LayoutScreen) => !isTvLayout(screen) && screen.height > screen.width

/** The free space at both sides of rows and grids that run over the whole page. */
export const contentSidePadding = (screen: LayoutScreen) => (isTvLayout(screen) ? 48 : 16)

/** Columns of a poster grid that has the page to itself. */
export const compactGridColumns = (screen: LayoutScreen) => (isTvLayout(screen) ? 8 : posterGridColumns(screen))

/** Columns of a poster grid that stands beside another column, such as the categories. */
export function posterGridColumns(screen: LayoutScreen): number {
  if (isTvLayout(screen)) return 6
  if (isNarrowPortrait(screen)) return 3
  const { width } = screen
  return width >= 1400 ? 10 : width >= 1100 ? 8 : width >= 800 ? 6 : width >= 500 ? 4 : 3
}
