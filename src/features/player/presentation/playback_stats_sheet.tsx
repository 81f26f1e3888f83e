import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { SheetFrame } from '../../../ui/popups/sheet_frame.tsx'
import { paneStats } from '../../playback/application/players.ts'
import { focusedPaneId } from '../application/split_view.ts'
import {
  audioCodecLabel,
  bitrateLabel,
  frameRateLabel,
  resolutionLabel,
  statsTexts,
  unknownValue,
  videoCodecLabel,
} from '../../playback/application/stream_labels.ts'
import { noStats } from '../../playback/player_engine.ts'
import styles from './playback_stats_sheet.module.css'

export const showPlaybackStats = (navigator: Navigator, title: string) =>
  showAppBottomSheet(navigator, () => <PlaybackStatsSheet title={title} />)

/** Shows what the engine measures, updated each second. */
function PlaybackStatsSheet({ title }: { title: string }) {
  const stats = useWatch(paneStats(useWatch(focusedPaneId)))
  const language = useLanguage()
  const text = texts(language)
  const { droppedFrames } = stats
  const rows = [
    [text.resolution, resolutionLabel(stats.width, stats.height)],
    [text.videoCodec, videoCodecLabel(stats.videoCodec)],
    [text.audioCodec, audioCodecLabel(stats.audioCodec)],
    [text.videoBitrate, bitrateLabel(stats.videoBitrateKbps, language)],
    [text.audioBitrate, bitrateLabel(stats.audioBitrateKbps, language)],
    [text.frameRate, frameRateLabel(stats.framesPerSecond)],
    [text.droppedFrames, droppedFrames === null || droppedFrames < 0 ? unknownValue : droppedFrames],
    [text.decoder, stats.decoder || unknownValue],
  ] as const
  return (
    <SheetFrame title={title} subtitle={stats === noStats ? text.waiting : undefined}>
      <dl className={styles.rows}>
        {rows.map(([label, value]) => (
          <div key={label} className={styles.row}>
            <dt>{label}</dt>
            <dd className={styles.value} dir="auto">
              {value}
            </dd>
          </div>
        ))}
      </dl>
    </SheetFrame>
  )
}

const texts = defineTexts({
  ...statsTexts,
  waiting: { en: 'Waiting…', fr: 'En attente…', es: 'Esperando…', ar: 'في الانتظار…' },
  droppedFrames: { en: 'Dropped frames', fr: 'Images perdues', es: 'Fotogramas perdidos', ar: 'الإطارات المفقودة' },
  decoder: { en: 'Decoder', fr: 'Décodeur', es: 'Decodificador', ar: 'وحدة فك الترميز' },
})
