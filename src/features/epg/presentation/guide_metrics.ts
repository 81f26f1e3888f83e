import { isNarrowLandscape, isNarrowPortrait, isTvLayout, type LayoutScreen } from '../../../core/device/layout.ts'
import { shownTextScale, televisionCanvasScale } from '../../../ui/theme/theme.ts'
import type { TilePlace } from '../../../ui/lists/rows_across.ts'
import { hourMs, windowMs, type GuideBounds, type TimeWindow } from '../application/guide_window.ts'

/** `low` is a phone on its side with less than 400 pixels of height. */
export type GuideArrangement = 'television' | 'upright' | 'low' | 'sideways' | 'other'

export interface GuideMetrics {
  readonly arrangement: GuideArrangement
  readonly pixelsPerMinute: number
  readonly rowHeight: number
  readonly columnWidth: number
  readonly axisHeight: number
  readonly logoSize: number
  /** Free space around the guide. */
  readonly inset: number
  /** Width of the part of a row that is in view, beside the channels. */
  readonly timelineWidth: number
  /** The estimated width of a letter or digit: measuring texts would hold up the page. */
  readonly figureWidth: number
}

function arrangementOf(screen: LayoutScreen): GuideArrangement {
  if (isTvLayout(screen)) return 'television'
  if (isNarrowPortrait(screen)) return 'upright'
  if (!isNarrowLandscape(screen)) return 'other'
  return screen.height < 400 ? 'low' : 'sideways'
}

/**
 * The guide's sizes in logical pixels. They grow with the user's text size here, since lists must know their rows'
 * height before anything is drawn.
 */
export function guideMetrics(screen: LayoutScreen): GuideMetrics {
  const arrangement = arrangementOf(screen)
  const scale = shownTextScale()
  const label = 16 * scale
  /** Room for a name of two lines and a number. */
  const rowHeight = Math.ceil(64 * Math.max(1, scale))
  const sizes = {
    television: { rowHeight: 104, columnWidth: 260, axisHeight: 48, logoSize: 56 },
    upright: {
      rowHeight: Math.ceil(2 * label + 50),
      columnWidth: Math.min(220, Math.floor(0.28 * screen.width)),
      axisHeight: Math.max(36, Math.ceil(2 * label)),
      logoSize: 32,
    },
    low: {
      rowHeight: Math.max(40, Math.ceil(22 * scale + 14)),
      columnWidth: 220,
      axisHeight: Math.max(24, Math.ceil(label + 2)),
      logoSize: 0,
    },
    sideways: {
      rowHeight,
      columnWidth: 220,
      axisHeight: Math.max(36, Math.ceil(2 * label)),
      logoSize: 44,
    },
    other: { rowHeight, columnWidth: 220, axisHeight: 36, logoSize: 44 },
  }[arrangement]
  const inset = arrangement === 'television' ? 16 : 4
  return {
    arrangement,
    pixelsPerMinute: arrangement === 'upright' ? 2 : 4,
    inset,
    figureWidth: (arrangement === 'television' ? 10.5 : 7.5) * scale,
    timelineWidth: screen.width / televisionCanvasScale(screen) - 2 * (inset + 1) - sizes.columnWidth,
    ...sizes,
  }
}

/**
 * Turns times into places in the guide, in pixels. The places count from 1970, so that they stay the same however far
 * the guide reaches and wherever the rows begin.
 */
export class GuideScale {
  readonly metrics: GuideMetrics
  readonly bounds: GuideBounds
  /** The times whose programmes are drawn. */
  readonly drawn: TimeWindow
  /** Width of the empty area that follows the last minute of the guide. */
  readonly endWidth: number

  constructor(metrics: GuideMetrics, bounds: GuideBounds, window: TimeWindow) {
    this.metrics = metrics
    this.bounds = bounds
    const viewMs = (metrics.timelineWidth / metrics.pixelsPerMinute) * 60_000
    const spare = this.widthOf(Math.max(0, viewMs - windowMs))
    this.endWidth = spare > 0 ? Math.min(220, spare) : 220
    // A finger may scroll half a page beyond the window, so more is drawn on both sides.
    const beyond = metrics.arrangement === 'television' ? 0 : Math.min(Math.max(0, viewMs - 3 * hourMs), 3 * hourMs)
    const end = window.start.getTime() + Math.max(windowMs, viewMs) + beyond
    this.drawn = {
      start: new Date(Math.max(window.start.getTime() - beyond, bounds.start.getTime())),
      end: new Date(Math.min(end, bounds.end.getTime())),
    }
  }

  widthOf(ms: number): number {
    return (ms / 60_000) * this.metrics.pixelsPerMinute
  }

  placeOf(time: Date): number {
    return this.widthOf(time.getTime())
  }

  timeAt(place: number): Date {
    return new Date((place / this.metrics.pixelsPerMinute) * 60_000)
  }

  /** Where a programme's tile stands, cut to the times that are drawn. */
  readonly placeOfProgramme = ({ start, stop }: { start: Date; stop: Date }): TilePlace => ({
    start: Math.max(this.placeOf(start), this.placeOf(this.drawn.start)),
    end: Math.min(this.placeOf(stop), this.placeOf(this.drawn.end)),
  })

  get origin(): number {
    return this.placeOf(this.bounds.start)
  }

  /** Width of a row from its first to its last minute. */
  get width(): number {
    return this.placeOf(this.bounds.end) - this.origin
  }
}

/** The width that a word of a title takes at most. */
export function wordWidth(word: string, { figureWidth }: GuideMetrics): number {
  let figures = 0
  for (const letter of word) figures += letterWidths.get(letter) ?? 3
  return figures * figureWidth
}

/** Widths of letters, in multiples of `figureWidth`. */
const letterWidths = new Map(
  [
    { width: 1, letters: "fijlrt.,:;'!|" },
    { width: 1.5, letters: 'abcdeghknopqsuvxyz0123456789' },
    { width: 2.4, letters: 'mwABCDEFGHIJKLMNOPQRSTUVWXYZ&?-()' },
  ].flatMap(({ width, letters }) => Array.from(letters, (letter) => [letter, width] as const)),
)
