import type { CSSProperties, ReactNode } from 'react'
import { isNarrowLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { ChannelProgramme } from '../../../database/epg_dao.ts'
import { classNames } from '../../../ui/controls/class_names.ts'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { useClockTime } from '../../../ui/clock_time.ts'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { lacksGuide } from '../../epg/application/guide_programmes.ts'
import { watchCurrentProgramme, watchUpcomingProgrammes } from '../../epg/application/on_air.ts'
import styles from './channel_now_next_preview.module.css'
import { ChannelTitle } from '../../library/shared/channel_title.tsx'
import { NowProgressBar } from './now_progress_bar.tsx'

/** A channel's name, its picture if there is one, and what is on now and next. */
export function ChannelNowNextPreview({
  channel,
  compact = false,
  children,
}: {
  channel: ListedChannel
  /** True on an upright phone, where a list stands below. */
  compact?: boolean
  /** The channel's playing picture, shown between its name and its programmes. */
  children?: ReactNode
}) {
  const bottomInset = useShellBottomInset()
  return (
    <div
      className={styles.preview}
      data-compact={compact || undefined}
      // Leaves room for a phone's navigation bar, which would cover the texts.
      style={{ '--room-below': `${compact ? 0 : bottomInset}px` } as CSSProperties}
    >
      <GuideChannelHeader channel={channel} />
      {children}
      <NowNextPanel channel={channel} keepsRoom={compact} />
    </div>
  )
}

/** Replaces the preview on an upright phone until the first channel is known. It is as high as that preview. */
export function PreviewSkeleton({ children }: { /** What stands in place of the picture. */ children: ReactNode }) {
  const hasNoGuide = valueOr(useWatch(lacksGuide, latestOf), false)
  return (
    <div className={styles.preview} data-compact style={{ '--room-below': '0px' } as CSSProperties}>
      <div className={styles.header}>
        <SkeletonBlock width={40} height={40} />
        <div className={classNames(styles.name, 'typeSubtitle')} />
      </div>
      {children}
      {!hasNoGuide && <div className={styles.guide} />}
    </div>
  )
}

function GuideChannelHeader({ channel }: { channel: ListedChannel }) {
  const narrow = useLayout(isNarrowLayout)
  return (
    <header className={styles.header}>
      <ChannelLogoTile name={normalisedTitle(channel).title} address={channel.logoUrl} size={narrow ? 40 : 56} />
      <div className={classNames(styles.name, narrow ? 'typeSubtitle' : 'typeTitle')}>
        <ChannelTitle channel={{ ...channel, customNumber: null }} twoLines />
      </div>
    </header>
  )
}

function NowNextPanel({
  channel: { playlistId, providerStreamId },
  keepsRoom,
}: {
  channel: ListedChannel
  /** Keeps the panel's height when there is no programme. Otherwise the list below would move under the finger. */
  keepsRoom: boolean
}) {
  const key = { playlistId, providerChannelId: providerStreamId }
  const now = valueOr(useWatch(watchCurrentProgramme(key)), null)
  const [next] = valueOr(useWatch(watchUpcomingProgrammes(key)), [])
  const text = texts(useLanguage())
  const hasNoGuide = valueOr(useWatch(lacksGuide, latestOf), false)
  if (!now && (!keepsRoom || hasNoGuide)) return null
  return (
    <div className={styles.guide}>
      {now && <NowProgrammeCard programme={now} />}
      {now && next && (
        <>
          <div className={styles.upNext}>{text.upNext}</div>
          <NextProgrammeRow programme={next} />
        </>
      )}
    </div>
  )
}

function NowProgrammeCard({ programme: { title, start, stop, description } }: { programme: ChannelProgramme }) {
  const clockTime = useClockTime()
  const { arrow } = texts(useLanguage())
  return (
    <div>
      <h2 className={styles.title} dir="auto">
        {title}
      </h2>
      <div className={styles.range}>
        <bdi>{clockTime(start)}</bdi> {arrow} <bdi>{clockTime(stop)}</bdi>
      </div>
      <div className={styles.progress}>
        <NowProgressBar start={start} stop={stop} />
      </div>
      {description && (
        <p className={styles.description} dir="auto">
          {description}
        </p>
      )}
    </div>
  )
}

function NextProgrammeRow({ programme: { title, start } }: { programme: ChannelProgramme }) {
  return (
    <div className={styles.next}>
      <span className={styles.nextTime} dir="auto">
        {useClockTime()(start)}
      </span>
      <span className={styles.nextTitle} dir="auto">
        {title}
      </span>
    </div>
  )
}

const texts = defineTexts({
  upNext: { en: 'Up next', fr: 'À suivre', es: 'A continuación', ar: 'التالي' },
  arrow: { en: '→', fr: '→', es: '→', ar: '←' },
})
