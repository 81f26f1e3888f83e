import { useCallback, useEffect, useLayoutEffect, useMemo, type CSSProperties, type ReactNode } from 'react'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { ZoneRowList } from '../../../ui/lists/row_list.tsx'
import type { RowZoneConfig } from '../../../ui/lists/row_zones.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { channelNumberMap } from '../../library/application/channel_numbers.ts'
import { GuideBlocks, guideSpan, guideWindowState } from '../application/guide_programmes.ts'
import { computeGuideBounds, floorToHalfHour } from '../application/guide_window.ts'
import styles from './guide_grid.module.css'
import { guideMetrics, GuideScale } from './guide_metrics.ts'
import { guideRows, type GuidePage } from './guide_page.ts'
import { GuideRow, GuideRowChannel } from './guide_row.tsx'
import { TimeAxis } from './time_axis.tsx'

/** The guide's grid: channels from top to bottom, time in reading direction. */
export function GuideGrid({
  page,
  channelId,
  playlistId,
  channels,
  above,
  onFailed,
}: {
  page: GuidePage
  /** The channel in whose row the focus begins. */
  channelId: number | null
  playlistId: number
  channels: readonly ListedChannel[]
  /** The id of the focus zone above the rows. */
  above: string
  onFailed: (blocks: GuideBlocks) => void
}) {
  const scale = useGuideScale(playlistId)
  const { metrics } = scale
  const numbers = useWatch(channelNumberMap)
  const blocks = useMemo(() => new GuideBlocks(channels, scale.drawn), [channels, scale])
  const neighbours = useMemo(() => ({ above }), [above])
  const drawChannel = useCallback(
    (channel: ListedChannel, _: number, zone: RowZoneConfig) => (
      <GuideRowChannel channel={channel} number={numbers.get(channel.id)} zone={zone} page={page} metrics={metrics} />
    ),
    [numbers, page, metrics],
  )
  const sizes = useMemo(() => {
    const { start, end } = scale.drawn
    const isAtEnd = end >= scale.bounds.end
    return {
      origin: scale.origin,
      unitWidth: metrics.pixelsPerMinute,
      columnWidth: metrics.columnWidth,
      range: { start: scale.placeOf(start), end: scale.placeOf(end) + (isAtEnd ? scale.endWidth : 0) },
    }
  }, [scale, metrics])
  useLayoutEffect(() => {
    page.show({ channels, scale })
    return () => page.show(null)
  }, [page, channels, scale])
  // Only the first call of `enter` moves the focus.
  useEffect(() => void page.enter(channelId).catch(reportError), [page, channelId])
  useEffect(() => {
    page.across.onScrolled = page.scrolledAcross
    return () => {
      page.across.onScrolled = null
    }
  }, [page])
  return (
    <NowLineScope scale={scale} onScroll={page.scrolled}>
      <ZoneRowList
        name={guideRows}
        neighbours={neighbours}
        rows={channels}
        rowKey={channelKey}
        rowHeight={metrics.rowHeight}
        rowWidth={metrics.columnWidth + scale.width + scale.endWidth}
        paddingBlock={metrics.axisHeight}
        paddingEnd={0}
        header={
          <>
            <TimeAxis scale={scale} />
            <EndOfGuide scale={scale} />
          </>
        }
        place={page}
        sizes={sizes}
        className={styles.grid}
        column={drawChannel}
      >
        {(channel, index, zone) => (
          <GuideRow
            channel={channel}
            index={index}
            zone={zone}
            page={page}
            scale={scale}
            blocks={blocks}
            onFailed={onFailed}
          />
        )}
      </ZoneRowList>
    </NowLineScope>
  )
}

const channelKey = ({ id }: ListedChannel) => String(id)

function useGuideScale(playlistId: number): GuideScale {
  const metrics = useLayout(guideMetrics)
  const window = useWatch(guideWindowState)
  const span = valueOr(useWatch(guideSpan(playlistId), latestOf), null)
  const halfHour = useWatch(minuteClock, halfHourOf)
  return useMemo(
    () => new GuideScale(metrics, computeGuideBounds(span, new Date(halfHour)), window),
    [metrics, span, halfHour, window],
  )
}

const halfHourOf = (now: Date) => floorToHalfHour(now).getTime()

/** Moves the line that marks the present, each minute. The rows read its place from `--now`, so they needn't render. */
function NowLineScope({ scale, onScroll, children }: { scale: GuideScale; onScroll: () => void; children: ReactNode }) {
  const now = useWatch(minuteClock)
  const { columnWidth, axisHeight, rowHeight } = scale.metrics
  return (
    <div
      className={styles.scope}
      data-arrangement={scale.metrics.arrangement}
      onScrollCapture={onScroll}
      style={
        {
          '--now': `${scale.placeOf(now) - scale.origin}px`,
          '--column': `${columnWidth}px`,
          '--axis': `${axisHeight}px`,
          '--row-height': `${rowHeight}px`,
        } as CSSProperties
      }
    >
      {children}
    </div>
  )
}

function EndOfGuide({ scale: { width, endWidth, metrics } }: { scale: GuideScale }) {
  const { end } = texts(useLanguage())
  return (
    <div
      className={styles.end}
      role="note"
      aria-label={end}
      style={{ insetInlineStart: metrics.columnWidth + width, inlineSize: endWidth }}
    >
      {endWidth >= 72 && <Icon name="guide" size={28} />}
      {endWidth >= 176 && <span>{end}</span>}
    </div>
  )
}

const texts = defineTexts({
  end: { en: 'End of the guide', fr: 'Fin du guide', es: 'Fin de la guía', ar: 'نهاية الدليل' },
})
