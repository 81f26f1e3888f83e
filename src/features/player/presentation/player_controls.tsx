import { useSyncExternalStore, type ReactNode } from 'react'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { valueOr } from '../../../core/state/async.ts'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { useClockTime } from '../../../ui/clock_time.ts'
import { LiveBadge } from '../../../ui/controls/marks.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { watchCurrentProgramme } from '../../epg/application/on_air.ts'
import { sourceTraits } from '../../playback/application/playback_source.ts'
import { paneController, paneState, paneTimes } from '../../playback/application/players.ts'
import type { PlayerSessionState } from '../application/player_session.ts'
import { SeekBar } from './seek_bar.tsx'
import { ElsewhereActions } from './elsewhere_actions.tsx'
import { FloatButton } from './float_button.tsx'
import { FullScreenButton } from './full_screen.tsx'
import { skipMs, type HeldSeek } from './held_seek.ts'
import { PictureActions } from './picture_actions.tsx'
import styles from './player_controls.module.css'
import { PlayerIconButton } from './player_icon_button.tsx'
import type { PlayerPage } from './player_page.ts'

/** Shows the channel or film, the programme that is on, and the time of day. */
export function PlayerTopBar({
  playing: { channel, source },
  isOverPicture,
  backLabel,
  onBack,
}: {
  playing: PlayerSessionState
  isOverPicture: boolean
  backLabel: string
  onBack: () => void
}) {
  const title = titleOf({ channel, source })
  const isPlaying = useWatch(paneState(0), ({ phase }) => phase === 'playing')
  const isLive = source?.kind === 'live' && isPlaying
  return (
    <header className={styles.top}>
      <PlayerIconButton icon="back" label={backLabel} mirrored onSelect={onBack} />
      {channel && <ChannelLogoTile name={title!} address={channel.logoUrl} size={48} />}
      <div className={styles.titles}>
        <h1 className={styles.title} dir="auto">
          {source?.kind === 'catchup' && <Icon name="catchup" size={16} className={styles.mark} />}
          {title}
        </h1>
        <ProgrammeThere channel={channel} source={source} />
      </div>
      {isLive && <LiveBadge compact={!isOverPicture} overPicture={isOverPicture} />}
      <TimeOfDay />
    </header>
  )
}

type Playing = Pick<PlayerSessionState, 'channel' | 'source'>

/** The channel's name, else that of the film, series or recording. */
export function titleOf({ channel, source }: Playing) {
  const traits = source && sourceTraits(source)
  return channel ? normalisedTitle(channel).title : (traits?.subtitle ?? traits?.title)
}

/** The title of the programme that a channel shows, live or from its archive. */
export function ProgrammeThere({ channel, source }: Playing) {
  if (source?.kind === 'catchup') return <ProgrammeTitle>{source.programme.title}</ProgrammeTitle>
  return source?.kind === 'live' && channel && <OnAir channel={channel} />
}

function OnAir({ channel: { playlistId, providerStreamId } }: { channel: ListedChannel }) {
  const onAir = useWatch(watchCurrentProgramme({ playlistId, providerChannelId: providerStreamId }))
  const programme = valueOr(onAir, null)
  return programme && <ProgrammeTitle>{programme.title}</ProgrammeTitle>
}

function ProgrammeTitle({ children }: { children: ReactNode }) {
  return (
    <div className={styles.programme} dir="auto">
      {children}
    </div>
  )
}

function TimeOfDay() {
  const now = useWatch(minuteClock)
  return (
    <span className={styles.clock} dir="auto">
      {useClockTime()(now)}
    </span>
  )
}

/** All buttons for the picture, and a timeline for films and everything else that has an end. */
export function PlayerBottomBar({
  playing: { channel, source },
  page,
}: {
  playing: PlayerSessionState
  page: PlayerPage
}) {
  const text = texts(useLanguage())
  const isUpright = useLayout(isNarrowPortrait)
  const isTelevision = useLayout(isTvLayout)
  const { isLive, seek } = page
  const isPlaying = useWatch(paneState(0), ({ phase }) => phase === 'playing')
  const traits = source && sourceTraits(source)
  return (
    <footer data-below-notices={(!isUpright && !isTelevision) || undefined}>
      {/* The title stands here only if the top bar shows the subtitle instead. */}
      {traits?.subtitle && traits.subtitle !== traits.title && (
        <h2 className={styles.large} dir="auto">
          {traits.title}
        </h2>
      )}
      {seek && <Timeline seek={seek} />}
      <div className={styles.buttons}>
        {seek && (
          <PlayerIconButton
            icon="skipBack"
            label={text.skipBack}
            mirrored
            onSelect={() => page.player.seekBy(-skipMs)}
          />
        )}
        <PlayerIconButton
          node={page.playNode}
          primary
          icon={isPlaying ? 'pause' : 'play'}
          label={isPlaying ? text.pause : text.play}
          onSelect={() => page.player.togglePlayPause()}
        />
        {/* A television needs no button for this, since its Left key opens the channels. */}
        {isLive && !isTelevision && (
          <PlayerIconButton icon="channels" label={text.channelList} onSelect={() => page.openChannels()} />
        )}
        {seek && (
          <PlayerIconButton
            icon="skipForward"
            label={text.skipForward}
            mirrored
            onSelect={() => page.player.seekBy(skipMs)}
          />
        )}
        <PictureActions page={page} channel={channel} />
        {source && <ElsewhereActions source={source} />}
        {source && source.kind !== 'recording' && <FloatButton />}
        {isUpright && <FullScreenButton />}
      </div>
    </footer>
  )
}

/** Shows the position in the film. While a key or finger seeks, it shows where the film will go on. */
function Timeline({ seek }: { seek: HeldSeek }) {
  const player = useWatch(paneController(0))
  const { positionMs, durationMs } = useWatch(paneTimes(0))
  const wound = useSyncExternalStore(seek.listen, () => seek.state)
  return (
    <SeekBar
      label={texts(useLanguage()).position}
      positionMs={wound?.targetMs ?? positionMs}
      durationMs={durationMs}
      onSeek={(to) => {
        player.seekTo(to).catch(reportError)
      }}
    />
  )
}

const texts = defineTexts({
  skipBack: {
    en: 'Skip back 10 seconds',
    fr: 'Reculer de 10 secondes',
    es: 'Retroceder 10 segundos',
    ar: 'الرجوع 10 ثوانٍ',
  },
  skipForward: {
    en: 'Skip forward 10 seconds',
    fr: 'Avancer de 10 secondes',
    es: 'Avanzar 10 segundos',
    ar: 'التقدّم 10 ثوانٍ',
  },
  channelList: { en: 'Channel list', fr: 'Liste des chaînes', es: 'Lista de canales', ar: 'قائمة القنوات' },
  position: { en: 'Position', fr: 'Position', es: 'Posición', ar: 'الموضع' },
})
