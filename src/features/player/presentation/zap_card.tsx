import { useEffect, useState, useSyncExternalStore } from 'react'
import { valueOr } from '../../../core/state/async.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { useClockTime } from '../../../ui/clock_time.ts'
import { classNames } from '../../../ui/controls/class_names.ts'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { watchCurrentProgramme, watchUpcomingProgrammes } from '../../epg/application/on_air.ts'
import { NowProgressBar } from '../../live/shared/now_progress_bar.tsx'
import type { PlayerSession } from '../application/player_session.ts'
import styles from './zap_card.module.css'

// The length of the card's animations in the style sheet.
const shownMs = 150 + 3500 + 320

/** Shows a new card for each channel that the user switches to. */
export function ZapCards({ session }: { session: PlayerSession }) {
  const { channel, switches } = useSyncExternalStore(session.listen, () => session.state)
  return switches > 0 && channel && <ZapCard key={switches} channel={channel} />
}

/** Names the channel that the user has just switched to, with what is on now and next. Disappears by itself. */
function ZapCard({ channel }: { channel: ListedChannel }) {
  const [isOver, setOver] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setOver(true), shownMs)
    return () => clearTimeout(timer)
  }, [])
  if (isOver) return null
  const { customNumber } = channel
  const { title } = normalisedTitle(channel)
  return (
    <div className={styles.card} role="status">
      <span className={styles.logo}>
        <ChannelLogoTile name={title} address={channel.logoUrl} size={48} />
      </span>
      <div className={styles.texts}>
        <div className={styles.line}>
          {customNumber !== null && <span className={styles.number}>#{customNumber}</span>}
          <span className={styles.name} dir="auto">
            {title}
          </span>
        </div>
        <NowNext channel={channel} />
      </div>
    </div>
  )
}

function NowNext({ channel: { playlistId, providerStreamId } }: { channel: ListedChannel }) {
  const key = { playlistId, providerChannelId: providerStreamId }
  const now = valueOr(useWatch(watchCurrentProgramme(key)), null)
  const [next] = valueOr(useWatch(watchUpcomingProgrammes(key)), [])
  const text = texts(useLanguage())
  return (
    <>
      {now && <ProgrammeLine label={text.now} {...now} isOnAir />}
      {now && (
        <div className={styles.progress}>
          <NowProgressBar {...now} />
        </div>
      )}
      {next && <ProgrammeLine label={text.next} {...next} />}
    </>
  )
}

function ProgrammeLine({
  label,
  start,
  title,
  isOnAir = false,
}: {
  label: string
  start: Date
  title: string
  isOnAir?: boolean
}) {
  const clockTime = useClockTime()
  return (
    <div className={classNames(styles.line, styles.programme)} data-on-air={isOnAir || undefined}>
      <span className={styles.label}>{label}</span>
      <span className={styles.time} dir="auto">
        {clockTime(start)}
      </span>
      <span className={styles.title} dir="auto">
        {title}
      </span>
    </div>
  )
}

const texts = defineTexts({
  now: { en: 'NOW', fr: 'EN COURS', es: 'AHORA', ar: 'الآن' },
  next: { en: 'NEXT', fr: 'ENSUITE', es: 'SIGUIENTE', ar: 'التالي' },
})
