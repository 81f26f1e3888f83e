import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { isNarrowLandscape, isNarrowPortrait, isTvLayout, isWideLayout } from '../../../core/device/layout.ts'
import type { LayoutScreen } from '../../../core/device/layout.ts'
import { latestOf, loading, valueOr, type Async } from '../../../core/state/async.ts'
import { provider } from '../../../core/state/container.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { LiveBadge } from '../../../ui/controls/marks.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { whenMotionRests } from '../../../ui/images/resting_pictures.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { activeGuideRevision, nowPlayingByChannel } from '../../epg/application/on_air.ts'
import { ChannelTitle } from '../../library/shared/channel_title.tsx'
import styles from './live_channel_row.module.css'
import { NowProgressBar } from './now_progress_bar.tsx'
import { useTimeLeft } from './time_left.ts'

export type ChannelRowDensity = 'comfortable' | 'compact'

export const channelRowDensity = (screen: LayoutScreen): ChannelRowDensity =>
  isTvLayout(screen) || isWideLayout(screen) ? 'comfortable' : 'compact'

/** The height of a row with the gap below it, which lists must know before anything is drawn. */
export function useChannelRowHeight(density: ChannelRowDensity): number {
  const height = useLayout((screen) => {
    if (isTvLayout(screen)) return 120
    if (density === 'comfortable') return 72
    return isNarrowLandscape(screen) ? 60 : isNarrowPortrait(screen) ? 76 : 56
  })
  return height * shownTextScale()
}

/**
 * A live channel as every list shows it, with the programme on air or else the category. Focus, keys and taps belong to
 * the element around the row.
 */
export function LiveChannelRow({
  channel,
  density,
  category,
  isPlaying = false,
  about,
  leading,
  trailing,
}: {
  channel: ListedChannel
  density: ChannelRowDensity
  /** A text that is shown in place of the programme on air. */
  about?: string
  /** The category's name, where the list doesn't tell it already. */
  category?: string | undefined
  isPlaying?: boolean
  leading?: ReactNode
  trailing?: ReactNode
}) {
  const arrangement = useLayout(arrangementOf)
  const logoSize = density === 'comfortable' ? 56 : arrangement === 'low' ? 36 : 40
  return (
    <div className={styles.row} data-density={density}>
      {leading}
      <ChannelLogoTile name={normalisedTitle(channel).title} address={channel.logoUrl} size={logoSize} />
      <div className={styles.texts}>
        <div className={styles.line}>
          {isPlaying && <LiveBadge compact pulse />}
          <ChannelTitle
            channel={channel}
            className={styles.name}
            twoLines={density === 'compact' && arrangement === 'upright'}
          />
        </div>
        {about === undefined ? (
          <OnAirLines channel={channel} density={density} category={category} />
        ) : (
          <div className={styles.second}>{about}</div>
        )}
      </div>
      {channel.isFavorite && <Icon name="favoritesFilled" size={20} className={styles.mark} />}
      {trailing}
    </div>
  )
}

const arrangementOf = (screen: LayoutScreen) =>
  isNarrowLandscape(screen) ? 'low' : isNarrowPortrait(screen) ? 'upright' : 'roomy'

/**
 * The lines that tell what is on now. The programme is read once the list rests, since most rows only fly past. If the
 * playlist has a guide, the lines keep their room until it is known that nothing is on. Otherwise all names would jump
 * when programmes come.
 */
function OnAirLines({
  channel,
  density,
  category,
}: {
  channel: ListedChannel
  density: ChannelRowDensity
  category?: string
}) {
  const [asked, setAsked] = useState<ListedChannel | null>(null)
  useEffect(() => whenMotionRests(() => setAsked(channel)), [channel])
  const onAir = latestOf(useWatch(asked ? nowPlayingByChannel(guideKey(asked)) : notAsked))
  const isKnown = asked?.id === channel.id && onAir.status !== 'loading'
  const programme = isKnown && onAir.status === 'data' ? onAir.value : null
  const hasGuide = useWatch(activeGuideRevision(channel.playlistId), isFilled)
  const timeLeft = useTimeLeft()
  return (
    <div data-lines={programme ? 'shown' : hasGuide && !isKnown ? 'kept' : 'none'} className={styles.onAir}>
      <div className={styles.second} dir="auto">
        {programme?.title ?? (isKnown && category)}
      </div>
      <div className={styles.line}>
        <NowProgressBar start={programme?.start ?? never} stop={programme?.stop ?? never} />
        {density === 'comfortable' && <span className={styles.left}>{programme && timeLeft(programme.stop)}</span>}
      </div>
    </div>
  )
}

const notAsked = provider('notAsked', (): Async<null> => loading)
const never = new Date(0)
const guideKey = ({ playlistId, providerStreamId }: ListedChannel) => ({
  playlistId,
  providerChannelId: providerStreamId,
})
const isFilled = (revision: Async<number | null>) => (valueOr(revision, null) ?? 0) > 0

/** Gives the text that a screen reader says for a channel's row. */
export function useChannelRowLabel() {
  const text = texts(useLanguage())
  return useCallback(
    (channel: ListedChannel, isLastWatched: boolean) => {
      const { title } = normalisedTitle(channel)
      return isLastWatched ? text.playLast(title) : text.playChannel(title)
    },
    [text],
  )
}

const texts = defineTexts({
  playChannel: {
    en: (name: string) => `Play ${name}`,
    fr: (name) => `Lire ${name}`,
    es: (name) => `Reproducir ${name}`,
    ar: (name) => `تشغيل ${name}`,
  },
  playLast: {
    en: (name: string) => `Play ${name}, last channel you opened`,
    fr: (name) => `Lire ${name}, dernière chaîne ouverte`,
    es: (name) => `Reproducir ${name}, último canal abierto`,
    ar: (name) => `تشغيل ${name}، آخر قناة فتحتها`,
  },
})
