import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { OptionPickerContent, type PickerOption } from '../../../ui/popups/option_picker.tsx'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { SheetFrame } from '../../../ui/popups/sheet_frame.tsx'
import type { PlayerController } from '../../playback/application/player_controller.ts'
import { paneTracks } from '../../playback/application/players.ts'
import { bitrateLabel } from '../../playback/application/stream_labels.ts'
import { focusedPaneId } from '../application/split_view.ts'
import { trackNames } from '../../playback/application/track_names.ts'
import { noSubtitles } from '../../playback/application/track_preferences.ts'
import type { AudioTrack } from '../../playback/player_engine.ts'

type TrackKind = 'audio' | 'subtitle'

/** Lets the user choose a sound track or subtitles. */
export async function pickTrack(navigator: Navigator, player: PlayerController, kind: TrackKind) {
  const chosen = await showAppBottomSheet<PickerOption<string>>(navigator, () => <TrackPicker kind={kind} />)
  if (chosen) await player.tracks.choose(kind, chosen.value)
}

/** Lists the tracks, and follows changes: live streams name some of their tracks late. */
function TrackPicker({ kind }: { kind: TrackKind }) {
  const { list, selection } = useWatch(paneTracks(useWatch(focusedPaneId)))
  const language = useLanguage()
  const text = texts(language)
  const names = trackNames(list[kind], language)
  if (kind === 'subtitle') {
    const options = list.subtitle.map(({ id }, i) => ({ value: id, label: names[i]! }))
    const off = { value: noSubtitles, label: text.noSubtitles }
    const value = selection.subtitle ?? noSubtitles
    return <OptionPickerContent title={text.subtitle} options={[off, ...options]} value={value} />
  }
  const options = list.audio.map((track, i) => ({
    value: track.id,
    label: names[i]!,
    description: detailsOf(track, language),
  }))
  if (options.length === 0) return <SheetFrame title={text.audio}>{text.noAudio}</SheetFrame>
  return <OptionPickerContent title={text.audio} options={options} value={selection.audio} />
}

function detailsOf({ codec, bitrate }: AudioTrack, language: Language) {
  return [codec, bitrate && bitrateLabel(bitrate / 1000, language)].filter(Boolean).join(' · ')
}

const texts = defineTexts({
  audio: { en: 'Audio track', fr: 'Piste audio', es: 'Pista de audio', ar: 'مسار الصوت' },
  subtitle: { en: 'Subtitle track', fr: 'Piste de sous-titres', es: 'Pista de subtítulos', ar: 'مسار الترجمة' },
  noSubtitles: {
    en: 'Disable subtitles',
    fr: 'Désactiver les sous-titres',
    es: 'Desactivar subtítulos',
    ar: 'إيقاف الترجمة',
  },
  noAudio: {
    en: 'No audio tracks available',
    fr: 'Aucune piste audio disponible',
    es: 'No hay pistas de audio disponibles',
    ar: 'لا توجد مسارات صوتية متاحة',
  },
})
