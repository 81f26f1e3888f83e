import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { CircleIconButton, FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { LiveBadge, TypingDots } from '../../../ui/controls/marks.tsx'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import type { FocusZone } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { categoryChannels } from '../../library/application/channel_lists.ts'
import { isEditing } from '../../library/application/edit_mode.ts'
import { channelPreview, channelPreviewState } from '../../playback/application/players.ts'
import { PlayerPicture } from '../../playback/shared/player_picture.tsx'
import {
  openChannelPlayer,
  previewMuted,
  setPreviewMuted,
  shownChannel,
} from '../../playback/application/live_preview.ts'
import { ChannelNowNextPreview, PreviewSkeleton } from '../shared/channel_now_next_preview.tsx'
import styles from './preview_pane.module.css'

const itemKeys = ['mute', 'preview']

/** One channel beside the list: its picture, and what it shows now and next. */
export function PreviewPane({ playlistId }: { playlistId: number }) {
  const channel = useWatch(shownChannel)
  const upright = useLayout(isNarrowPortrait)
  const isEdited = useWatch(isEditing)
  const isListKnown = useWatch(categoryChannels, ({ status }) => status === 'data')
  if (!channel && upright) return isListKnown ? null : <UprightPreviewSkeleton />
  if (!channel) return <FocusChannelPlaceholder />
  // While the channels are edited, no preview plays.
  if (isEdited)
    return (
      <div className={styles.pane}>
        <ChannelNowNextPreview channel={channel} />
      </div>
    )
  return (
    <FocusZoneRegion
      zoneId="liveTv.preview"
      itemKeys={itemKeys}
      preferredKey="preview"
      policy="selectedFirst"
      memoryKey={{ scope: 'liveTv', section: 'preview', ownerId: playlistId }}
      neighbours={{ start: 'liveTv.channels' }}
      className={styles.pane}
    >
      {(zone) => (
        <ChannelNowNextPreview channel={channel} compact={upright}>
          <PreviewCard channel={channel} zone={zone} />
        </ChannelNowNextPreview>
      )}
    </FocusZoneRegion>
  )
}

/** Keeps the preview's room on an upright phone, or the list below it would move under the finger. */
export function UprightPreviewSkeleton() {
  return (
    <div className={styles.pane}>
      <PreviewSkeleton>
        <div className={styles.card}>
          <div className={styles.surface}>
            <SkeletonBlock width="100%" height="100%" radius={16} />
          </div>
        </div>
      </PreviewSkeleton>
    </div>
  )
}

function PreviewCard({ channel, zone }: { channel: ListedChannel; zone: FocusZone }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const isTouch = !useLayout(isTvLayout)
  const player = useWatch(channelPreview)
  const status = useWatch(channelPreviewState, ({ status }) => status)
  const isMuted = useWatch(previewMuted)
  const logo = <ChannelLogoTile name={normalisedTitle(channel).title} address={channel.logoUrl} size={96} radius={16} />
  return (
    <div className={styles.card}>
      <FocusSurfaceButton
        node={zone.nodeFor('preview')}
        label={text.watchFullScreen}
        highlight="picture"
        radius={16}
        className={styles.surface}
        onSelect={() => openChannelPlayer(c, navigator, channel)}
      >
        <div className={styles.picture}>
          <PlayerPicture player={player} soundOnly={<div className={styles.logo}>{logo}</div>} />
        </div>
        {status === 'idle' && logo}
        {status === 'loading' && <TypingDots size={6} />}
        {status === 'playing' && isTouch && <Icon name="play" size={44} className={styles.play} />}
        {status === 'error' && (
          <div className={styles.notice}>
            <Icon name="offline" size={24} />
            <div className={styles.unavailable}>{text.unavailable}</div>
            <div className={styles.hint}>{text.unavailableHint}</div>
          </div>
        )}
      </FocusSurfaceButton>
      {status === 'playing' && (
        <div className={styles.live}>
          <LiveBadge />
        </div>
      )}
      <div className={styles.mute}>
        <CircleIconButton
          node={zone.nodeFor('mute')}
          icon={isMuted ? 'muted' : 'sound'}
          label={isMuted ? text.unmute : text.mute}
          onSelect={() => setPreviewMuted(c, !isMuted)}
        />
      </div>
    </div>
  )
}

function FocusChannelPlaceholder() {
  const text = texts(useLanguage())
  return (
    <div className={styles.placeholder}>
      <Icon name="guide" size={32} />
      <div className={styles.unavailable}>{text.focusChannel}</div>
      <div className={styles.hint}>{text.focusChannelHint}</div>
    </div>
  )
}

const texts = defineTexts({
  watchFullScreen: {
    en: 'Watch full screen',
    fr: 'Regarder en plein écran',
    es: 'Ver en pantalla completa',
    ar: 'مشاهدة بملء الشاشة',
  },
  unavailable: {
    en: 'Preview unavailable',
    fr: 'Aperçu indisponible',
    es: 'Vista previa no disponible',
    ar: 'المعاينة غير متاحة',
  },
  unavailableHint: {
    en: 'Open the channel menu to test this stream.',
    fr: 'Ouvre le menu de la chaîne pour tester ce flux.',
    es: 'Abre el menú del canal para probar esta transmisión.',
    ar: 'افتح قائمة القناة لاختبار هذا البث.',
  },
  mute: {
    en: 'Mute preview',
    fr: "Couper le son de l'aperçu",
    es: 'Silenciar vista previa',
    ar: 'كتم المعاينة',
  },
  unmute: {
    en: 'Unmute preview',
    fr: "Rétablir le son de l'aperçu",
    es: 'Activar sonido de la vista previa',
    ar: 'إلغاء كتم المعاينة',
  },
  focusChannel: { en: 'Focus a channel', fr: 'Choisis une chaîne', es: 'Elige un canal', ar: 'اختر قناة' },
  focusChannelHint: {
    en: 'Highlight a row to see what is on now and next.',
    fr: 'Sélectionne une ligne pour voir ce qui passe maintenant et ensuite.',
    es: 'Resalta una fila para ver qué hay ahora y a continuación.',
    ar: 'حدّد صفاً لترى ما يُعرض الآن وما يليه.',
  },
})
