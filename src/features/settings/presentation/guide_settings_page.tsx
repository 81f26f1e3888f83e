/*
 * Shows the TV guide settings: one refresh interval for the whole app and, once a playlist is
 * selected, that playlist's coverage, a manual refresh and its own interval. The rows keep no
 * local state. They watch settings, counts and the set of playlists being refreshed, and write
 * through helpers whose changes come back through those watches or through the playlist record.
 * Coverage and manual refresh look at the same set, so both change their text while a refresh
 * runs.
 */
import { userMessageForError } from '../../../core/errors/user_messages.ts'
import {
  epgRefreshIntervalSetting,
  epgRefreshIntervals,
  type EpgRefreshInterval,
} from '../../../core/settings/app_settings.ts'
import { allData, latestOf, valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts, formatCount, numberFormatLocale } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import { platform } from '../../../platform/services.ts'
import { useLanguage } from '../../../ui/language.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { relativeAgoText } from '../../../ui/relative_ago.ts'
import { guideRefreshingPlaylists } from '../../epg/application/epg_refresh_state.ts'
import { applyEpgRefreshInterval } from '../../epg/application/epg_schedule.ts'
import { guideProblem } from '../../epg/application/source_errors.ts'
import { openEpgSourcesSheet } from '../../epg/shared/epg_sources_sheet.tsx'
import { refreshGuideWithNotices } from '../../epg/shared/refresh_guide.ts'
import { playlistChannelCount, playlistMatchedChannelCount } from '../../library/application/playlist_counts.ts'
import { playlistById, selectedPlaylistId } from '../../library/application/playlist_state.ts'
import { savePlaylistSetting } from '../../playlists/shared/playlist_setting.ts'
import { nearestGuideInterval, playlistGuideIntervals, type PlaylistGuideInterval } from './guide_intervals.ts'
import { sectionZone, SettingRow, SettingsNote, SettingsPickerRow, SettingsRows } from './settings_rows.tsx'

/**
 * Builds the rows by key. The app-wide row is there in any case, and the `useWatch` call inside
 * its props runs on every render, as React's rules for hooks demand, so it must not move into a
 * conditional branch. Without a playlist, the spread adds no rows and a note asks the user to pick
 * one. The other keys carry the playlist's id, so the rows of two playlists never share a key.
 */
export function GuideSettingsPage() {
  const c = useContainer()
  const text = texts(useLanguage())
  // The inner watch gives the selected id and the outer one the record for that id, so the page
  // follows both a new selection and a change to the selected playlist.
  const playlist = useWatch(playlistById(useWatch(selectedPlaylistId)))
  return (
    <SettingsRows
      zoneId={sectionZone('epg')}
      rows={{
        'epg.refresh': (
          <>
            <SettingsPickerRow
              icon="refresh"
              title={text.refresh}
              help={text.refreshHelp}
              options={epgRefreshIntervals.map((value) => ({ value, label: text.intervals[value] }))}
              value={useWatch(epgRefreshIntervalSetting)}
              onChoose={(interval) => setEpgRefreshInterval(c, interval)}
            />
            <SettingsNote>{text.refreshNote}</SettingsNote>
            {!playlist && <SettingsNote>{text.noPlaylist}</SettingsNote>}
          </>
        ),
        ...(playlist && {
          [`epg.coverage.${playlist.id}`]: <GuideCoverageRow playlist={playlist} />,
          [`epg.refreshNow.${playlist.id}`]: <EpgRefreshNowRow playlist={playlist} />,
          [`epg.playlistInterval.${playlist.id}`]: <PlaylistIntervalRow playlist={playlist} />,
        }),
      }}
    />
  )
}

/**
 * Saves the app-wide choice and then brings the background work in line with it.
 */
async function setEpgRefreshInterval(c: Container, interval: EpgRefreshInterval) {
  const isSaved = await saveSettingWithNotice(c, epgRefreshIntervalSetting, interval)
  // Runs only after a successful save. Otherwise the background schedule would follow an interval
  // that the setting doesn't hold.
  if (isSaved) await applyEpgRefreshInterval(c.read(platform).backgroundWork, interval)
}

/** Tells how many channels have a guide, and opens the list of guide sources. */
function GuideCoverageRow({ playlist }: { playlist: Playlist }) {
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const { id } = playlist
  // Narrows the set down to whether this playlist is in it; refreshes of other playlists don't
  // affect the row.
  const isRefreshing = useWatch(guideRefreshingPlaylists, (ids) => ids.has(id))
  // Joins the two counts so that they are used together or not at all: a covered count without its
  // total would give no share.
  const counts = allData([
    useWatch(playlistMatchedChannelCount(id), latestOf),
    useWatch(playlistChannelCount(id), latestOf),
  ])
  // During a refresh the counts are set aside, since the guide they describe is being replaced.
  // The empty list leaves both variables undefined, the same as when the counts aren't available
  // yet.
  const [covered, all] = isRefreshing ? [] : valueOr(counts, [])
  // Tests for undefined and not for truthiness, because 0 is a real count: 0 of 120 must read as
  // counted and low, not as "not counted yet".
  const isCounted = covered !== undefined && all !== undefined
  // An empty playlist has no share, since 0 / 0 would be NaN. Its subtitle still says 0 of 0, but
  // no percentage appears.
  const share = isCounted && all > 0 ? covered / all : undefined
  // The percent style multiplies by 100 and rounds to a whole number, so the share must stay a
  // fraction here: 80 of 120 gives 0.666…, shown in English as 67%.
  const percent =
    share === undefined
      ? undefined
      : new Intl.NumberFormat(numberFormatLocale(language), { style: 'percent' }).format(share)
  // Exactly half is not low: 60 of 120 passes, 59 of 120 doesn't. An undefined share isn't low
  // either.
  const isLow = share !== undefined && share < 0.5
  const problem = useWatch(guideProblem(id))
  const context = useWatch(messageContext)
  // A known problem with the guide explains a low figure better than the general tip to add a
  // source, so it goes first. The row shows this advice only when the coverage is low; with enough
  // coverage the note says that channels without a guide still play, and with no counts there is
  // no note.
  const advice = problem ? userMessageForError(problem, context) : text.addSource
  return (
    <SettingRow
      icon="guideSources"
      title={text.coverage}
      help={text.coverageHelp}
      current={percent ?? text.notCounted}
      subtitle={isCounted ? text.covered(formatCount(language, covered), formatCount(language, all)) : text.notCounted}
      note={isCounted ? (isLow ? advice : text.streamsAnyway) : undefined}
      trailing={percent && <strong className="typeBodyStrong">{percent}</strong>}
      onSelect={() => {
        // The handler doesn't wait for the sheet, so a rejection has to be caught here or it would
        // go unhandled.
        openEpgSourcesSheet(navigator, playlist).catch(reportError)
      }}
    />
  )
}

/**
 * Shows how fresh the playlist's guide is and fetches it again when selected. The age comes from
 * the playlist record passed in, so the parent must pass the updated record for a new time to
 * appear.
 */
function EpgRefreshNowRow({ playlist: { id, epgLastRefreshedAt } }: { playlist: Playlist }) {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  const isRefreshing = useWatch(guideRefreshingPlaylists, (ids) => ids.has(id))
  // A running refresh takes precedence over the stored time, which still belongs to the previous
  // one. A missing time means that the guide was never refreshed.
  const state = isRefreshing
    ? text.refreshing
    : epgLastRefreshedAt
      ? text.refreshed(relativeAgoText(epgLastRefreshedAt, language))
      : text.neverRefreshed
  return (
    <SettingRow
      icon="refresh"
      title={text.refreshNow}
      help={text.refreshNowHelp}
      current={state}
      subtitle={state}
      onSelect={() => {
        // The row stays selectable during a refresh, so the check is what keeps a second press
        // from starting another one. It uses the value of the latest render.
        if (!isRefreshing) refreshGuideWithNotices(c, id).catch(reportError)
      }}
    />
  )
}

/**
 * Lets the user set the age limit for one playlist. The record holds milliseconds while the picker
 * works with named choices, so the value is converted on the way in by `nearestGuideInterval` and
 * on the way out by a lookup: choosing `h3` saves 10,800,000. The options take their order from
 * the label tables, so each language must list them from shortest to longest. The launch note
 * appears only for `h12` and `daily`, the choices above the six hours that it speaks of.
 */
function PlaylistIntervalRow({ playlist: { id, epgRefreshInterval } }: { playlist: Playlist }) {
  const c = useContainer()
  const text = texts(useLanguage())
  // The stored number need not match a choice. Eight hours is 2 hours from `h6` and 4 from `h12`,
  // so `h6` is shown as selected. Nothing is written back until the user chooses.
  const current = nearestGuideInterval(epgRefreshInterval)
  return (
    <SettingsPickerRow
      icon="catchup"
      title={text.playlistInterval}
      subtitle={text.playlistIntervalHint}
      note={playlistGuideIntervals[current] > playlistGuideIntervals.h6 ? text.launchHint : undefined}
      help={text.playlistIntervalHelp}
      options={Object.entries(text.playlistIntervals).map(([value, label]) => ({
        value: value as PlaylistGuideInterval,
        label,
      }))}
      value={current}
      onChoose={(interval) => savePlaylistSetting(c, id, { epgRefreshInterval: playlistGuideIntervals[interval] })}
    />
  )
}

/**
 * The `satisfies` clauses on the two interval tables make the type checker reject a language that
 * lacks a label for one of the choices. The pickers depend on this: the app-wide one looks up a
 * label for each value, and the playlist's one builds its options from the table itself, where a
 * missing entry would be a missing choice.
 */
const texts = defineTexts({
  refresh: {
    en: 'Auto-refresh',
    fr: 'Actualisation automatique',
    es: 'Actualización automática',
    ar: 'التحديث التلقائي',
  },
  intervals: {
    en: { off: 'Off (manual only)', h6: 'Every 6 hours', h12: 'Every 12 hours', daily: 'Daily' },
    fr: { off: 'Désactivée (manuelle)', h6: 'Toutes les 6 heures', h12: 'Toutes les 12 heures', daily: 'Chaque jour' },
    es: { off: 'Desactivada (manual)', h6: 'Cada 6 horas', h12: 'Cada 12 horas', daily: 'A diario' },
    ar: { off: 'معطّل (يدوي فقط)', h6: 'كل 6 ساعات', h12: 'كل 12 ساعة', daily: 'يوميًا' },
  } satisfies Record<string, Record<EpgRefreshInterval, string>>,
  refreshHelp: {
    en: 'How often the TV guide is fetched again. More often means fresher listings and a little more data use.',
    fr: 'La fréquence à laquelle le guide TV est récupéré. Plus souvent : des programmes plus à jour et un peu plus de données.',
    es: 'Cada cuánto se vuelve a descargar la guía de TV. Más a menudo: programación más al día y algo más de datos.',
    ar: 'كم مرة يُجلب دليل التلفزيون من جديد. كلما زادت كانت البرامج أحدث واستهلاك البيانات أكثر قليلًا.',
  },
  refreshNote: {
    en: 'Checked when the app opens, every 30 minutes while it’s open, and in the background. Off means only when you tap Refresh now.',
    fr: "Vérifié à l'ouverture de l'app, toutes les 30 minutes tant qu'elle est ouverte, et en arrière-plan. Désactivée : seulement avec Actualiser maintenant.",
    es: 'Se comprueba al abrir la app, cada 30 minutos mientras está abierta y en segundo plano. Desactivada: solo con Actualizar ahora.',
    ar: 'يُفحص عند فتح التطبيق، وكل 30 دقيقة أثناء فتحه، وفي الخلفية. «معطّل» يعني فقط عند الضغط على «التحديث الآن».',
  },
  noPlaylist: {
    en: 'Pick a playlist to see its guide settings.',
    fr: 'Choisis une playlist pour voir les réglages de son guide.',
    es: 'Elige una lista para ver los ajustes de su guía.',
    ar: 'اختر قائمة تشغيل لرؤية إعدادات دليلها.',
  },
  coverage: { en: 'Guide coverage', fr: 'Couverture du guide', es: 'Cobertura de la guía', ar: 'تغطية الدليل' },
  notCounted: { en: 'Not counted yet.', fr: 'Pas encore compté.', es: 'Aún sin contar.', ar: 'لم تُحسب بعد.' },
  covered: {
    // Both numbers arrive as text that `formatCount` has already written for the language, so
    // these functions only place them in the sentence.
    en: (covered: string, all: string) => `${covered} of ${all} channels have guide data.`,
    fr: (covered, all) => `${covered} chaînes sur ${all} ont des données de guide.`,
    es: (covered, all) => `${covered} de ${all} canales tienen datos de guía.`,
    ar: (covered, all) => `${covered} من ${all} قناة لديها بيانات دليل.`,
  },
  addSource: {
    en: 'Most of this playlist has no guide. Adding your own XMLTV source fills the gaps.',
    fr: "La plupart des chaînes de cette playlist n'ont pas de guide. Ajouter ta propre source XMLTV comble les manques.",
    es: 'La mayor parte de esta lista no tiene guía. Añadir tu propia fuente XMLTV llena los huecos.',
    ar: 'معظم هذه القائمة بلا دليل. إضافة مصدر XMLTV خاص بك تسد النقص.',
  },
  streamsAnyway: {
    en: 'Channels without guide data still stream normally.',
    fr: 'Les chaînes sans données de guide se lisent normalement.',
    es: 'Los canales sin datos de guía se ven con normalidad.',
    ar: 'القنوات التي بلا بيانات دليل تعمل كالمعتاد.',
  },
  coverageHelp: {
    en: "How many channels in this playlist the guide actually covers. A low figure usually means the provider's guide is bound to a different lineup.",
    fr: "Le nombre de chaînes de cette playlist que le guide couvre vraiment. Un chiffre bas signifie souvent que le guide du fournisseur vise d'autres chaînes.",
    es: 'Cuántos canales de esta lista cubre de verdad la guía. Una cifra baja suele indicar que la guía del proveedor es de otra selección de canales.',
    ar: 'عدد قنوات هذه القائمة التي يغطيها الدليل فعلًا. الرقم المنخفض يعني غالبًا أن دليل المزود يخص مجموعة قنوات أخرى.',
  },
  refreshing: {
    en: 'Refreshing EPG…',
    fr: 'Actualisation du guide…',
    es: 'Actualizando la guía…',
    ar: 'جارٍ تحديث EPG…',
  },
  refreshed: {
    // `age` is a finished phrase from `relativeAgoText` in the same language. The sentence around
    // it must fit such a phrase, not a bare number or date.
    en: (age: string) => `Last refreshed ${age}.`,
    fr: (age) => `Dernière actualisation : ${age}.`,
    es: (age) => `Última actualización: ${age}.`,
    ar: (age) => `آخر تحديث: ${age}.`,
  },
  neverRefreshed: {
    en: "This playlist's guide has never been refreshed.",
    fr: "Le guide de cette playlist n'a jamais été actualisé.",
    es: 'La guía de esta lista nunca se ha actualizado.',
    ar: 'لم يُحدَّث دليل هذه القائمة قط.',
  },
  refreshNowHelp: {
    en: "Fetches this playlist's guide straight away, the same way the Refresh EPG action on the playlist does.",
    fr: "Récupère tout de suite le guide de cette playlist, comme l'action Actualiser le guide de la playlist.",
    es: 'Descarga enseguida la guía de esta lista, igual que la acción Actualizar la guía de la lista.',
    ar: 'يجلب دليل هذه القائمة فورًا، كما يفعل إجراء «تحديث EPG» في القائمة.',
  },
  playlistInterval: {
    en: 'Refresh this playlist after',
    fr: 'Actualiser cette playlist après',
    es: 'Actualizar esta lista tras',
    ar: 'تحديث هذه القائمة بعد',
  },
  playlistIntervals: {
    en: { h1: 'Every hour', h3: 'Every 3 hours', h6: 'Every 6 hours', h12: 'Every 12 hours', daily: 'Every 24 hours' },
    fr: {
      h1: 'Toutes les heures',
      h3: 'Toutes les 3 heures',
      h6: 'Toutes les 6 heures',
      h12: 'Toutes les 12 heures',
      daily: 'Toutes les 24 heures',
    },
    es: { h1: 'Cada hora', h3: 'Cada 3 horas', h6: 'Cada 6 horas', h12: 'Cada 12 horas', daily: 'Cada 24 horas' },
    ar: { h1: 'كل ساعة', h3: 'كل 3 ساعات', h6: 'كل 6 ساعات', h12: 'كل 12 ساعة', daily: 'كل 24 ساعة' },
  } satisfies Record<string, Record<PlaylistGuideInterval, string>>,
  playlistIntervalHint: {
    en: "How old this playlist's guide may get before the app fetches it again.",
    fr: "L'âge que peut atteindre le guide de cette playlist avant d'être récupéré.",
    es: 'Cuánto puede envejecer la guía de esta lista antes de descargarse de nuevo.',
    ar: 'إلى أي حد يمكن أن يتقادم دليل هذه القائمة قبل أن يجلبه التطبيق من جديد.',
  },
  launchHint: {
    en: 'On launch, a guide older than 6 hours is fetched again whichever option you pick.',
    fr: "Au démarrage, un guide de plus de 6 heures est récupéré quelle que soit l'option choisie.",
    es: 'Al arrancar, una guía de más de 6 horas se descarga de nuevo elijas lo que elijas.',
    ar: 'عند التشغيل، يُجلب من جديد أي دليل أقدم من 6 ساعات أيًّا كان اختيارك.',
  },
  playlistIntervalHelp: {
    en: "How stale this one playlist's guide may get before the app fetches it again on launch.",
    fr: "À quel point le guide de cette seule playlist peut vieillir avant d'être récupéré au démarrage.",
    es: 'Cuánto puede quedarse atrás la guía de esta lista antes de que la app la descargue al arrancar.',
    ar: 'إلى أي حد يمكن أن يتقادم دليل هذه القائمة وحدها قبل أن يجلبه التطبيق عند التشغيل.',
  },
})
