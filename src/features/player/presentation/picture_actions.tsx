import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { useLanguage } from '../../../ui/language.ts'
import { startRecordNow } from '../../recordings/shared/record.ts'
import { showPlaybackStats } from './playback_stats_sheet.tsx'
import styles from './player_controls.module.css'
import { PlayerIconButton } from './player_icon_button.tsx'
import type { PlayerPage } from './player_page.ts'
import { pickTrack } from './track_picker.tsx'

/** Buttons for sound, subtitles, format and statistics, and for live channels to record or to add a second channel. */
export function PictureActions({ page, channel }: { page: PlayerPage; channel: ListedChannel | null }) {
  const { c, navigator, isLive } = page
  const text = texts(useLanguage())
  return (
    <div className={styles.more}>
      <PlayerIconButton icon="sound" label={text.audio} onSelect={() => pickTrack(navigator, page.player, 'audio')} />
      <PlayerIconButton
        icon="subtitles"
        label={text.subtitles}
        onSelect={() => pickTrack(navigator, page.player, 'subtitle')}
      />
      <PlayerIconButton icon="aspect" label={text.aspect} onSelect={() => page.cycleAspect()} />
      <PlayerIconButton icon="stats" label={text.stats} onSelect={() => showPlaybackStats(navigator, text.stats)} />
      {isLive && channel && (
        <PlayerIconButton icon="sideBySide" label={text.addChannel} onSelect={() => page.addChannel()} />
      )}
      {isLive && channel && (
        <PlayerIconButton
          icon="recordings"
          label={text.recordNow}
          onSelect={() => startRecordNow(c, navigator, channel)}
        />
      )}
    </div>
  )
}

const texts = defineTexts({
  addChannel: {
    en: 'Add second channel',
    fr: 'Ajouter une seconde chaîne',
    es: 'Añadir un segundo canal',
    ar: 'إضافة قناة ثانية',
  },
  recordNow: { en: 'Record now', fr: 'Enregistrer maintenant', es: 'Grabar ahora', ar: 'تسجيل الآن' },
  audio: { en: 'Audio tracks', fr: 'Pistes audio', es: 'Pistas de audio', ar: 'مسارات الصوت' },
  subtitles: {
    en: 'Subtitle tracks',
    fr: 'Pistes de sous-titres',
    es: 'Pistas de subtítulos',
    ar: 'مسارات الترجمة',
  },
  aspect: {
    en: 'Cycle aspect ratio',
    fr: "Changer le format d'image",
    es: 'Cambiar la relación de aspecto',
    ar: 'تبديل نسبة العرض',
  },
  stats: {
    en: 'Playback stats',
    fr: 'Statistiques de lecture',
    es: 'Estadísticas de reproducción',
    ar: 'إحصاءات التشغيل',
  },
})
