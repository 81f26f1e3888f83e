import { useMemo } from 'react'
import { userMessageForError } from '../../../core/errors/user_messages.ts'
import { defaultPlaylistSetting } from '../../../core/settings/app_settings.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { counted } from '../../../core/translations/counted.ts'
import { defineTexts, formatCount } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import { TypingDots } from '../../../ui/controls/marks.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { hiddenLiveCategories } from '../../library/application/channel_lists.ts'
import { selectPlaylist } from '../../library/application/playlist_selection.ts'
import { choosePlaylist, playlistList } from '../../library/application/playlist_state.ts'
import { refreshedText } from '../../playlists/shared/refreshed_text.ts'
import { LongSettingsRows, sectionZone, SettingRow, SettingsNote, SettingsPickerRow } from './settings_rows.tsx'

/** A row of the page: a playlist, or one of the rows below the playlists. */
type Row = Playlist | 'retry' | 'manage' | 'hiddenCategories' | 'default'

const rowKey = (row: Row) => `playlists.${typeof row === 'string' ? row : `source.${row.id}`}`

export function PlaylistsPage() {
  const text = texts(useLanguage())
  const list = useWatch(playlistList, latestOf)
  const rows = useMemo<readonly Row[]>(() => {
    const playlists = valueOr(list, [])
    const below = ['manage', 'hiddenCategories'] as const
    return [
      ...(list.status === 'error' ? ['retry' as const] : playlists),
      ...below,
      ...(playlists[0] ? ['default' as const] : []),
    ]
  }, [list])
  return (
    <>
      {list.status === 'loading' && <TypingDots />}
      {list.status === 'data' && list.value.length === 0 && <SettingsNote>{text.none}</SettingsNote>}
      <LongSettingsRows zoneId={sectionZone('playlists')} rows={rows} rowKey={rowKey}>
        {(row) => {
          if (row === 'retry') return <RetryRow />
          if (row === 'manage') return <ManageRow />
          if (row === 'hiddenCategories') return <HiddenCategoriesRow />
          return row === 'default' ? <DefaultPlaylistRow /> : <SourceRow playlist={row} />
        }}
      </LongSettingsRows>
    </>
  )
}

function RetryRow() {
  const c = useContainer()
  const context = useWatch(messageContext)
  const text = texts(context.language)
  const list = useWatch(playlistList, latestOf)
  return (
    <SettingRow
      icon="refresh"
      title={text.retry}
      subtitle={list.status === 'error' ? text.loadFailed + userMessageForError(list.error, context) : undefined}
      onSelect={() => c.invalidate(playlistList)}
    />
  )
}

function SourceRow({ playlist: { name, kind, lastRefreshedAt } }: { playlist: Playlist }) {
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const state = `${kind === 'xtream' ? 'Xtream Codes' : text.m3uUrl} · ${refreshedText(lastRefreshedAt, language)}`
  return (
    <SettingRow
      icon="playlists"
      title={name}
      subtitle={state}
      help={text.sourceHelp}
      current={state}
      onSelect={() => navigator.replace('/playlists')}
    />
  )
}

function ManageRow() {
  const navigator = useNavigator()
  const text = texts(useLanguage())
  return (
    <>
      <SettingRow
        icon="edit"
        title={text.managePlaylists}
        subtitle={text.manageHint}
        help={text.manageHelp}
        onSelect={() => navigator.replace('/playlists')}
      />
      <SettingsNote>{text.notEncrypted}</SettingsNote>
    </>
  )
}

function HiddenCategoriesRow() {
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const hidden = useWatch(hiddenLiveCategories, latestOf)
  return (
    <SettingRow
      icon="hidden"
      title={text.hiddenCategories}
      subtitle={
        hidden.status === 'data'
          ? text.hidden(hidden.value.length)
          : hidden.status === 'error'
            ? text.hiddenUnknown
            : text.loading
      }
      help={text.hiddenCategoriesHelp}
      current={hidden.status === 'data' ? formatCount(language, hidden.value.length) : '—'}
      onSelect={() => navigator.open('/settings/hidden-categories')}
    />
  )
}

function DefaultPlaylistRow() {
  const c = useContainer()
  const text = texts(useLanguage())
  const playlists = valueOr(useWatch(playlistList, latestOf), [])
  return (
    <SettingsPickerRow<number | null>
      icon="favorites"
      title={text.default}
      subtitle={text.defaultHint}
      help={text.defaultHelp}
      options={[{ value: null, label: text.first }, ...playlists.map(({ id, name }) => ({ value: id, label: name }))]}
      value={useWatch(defaultPlaylistSetting)}
      onChoose={(id) => chooseDefaultPlaylist(c, playlists, id)}
    />
  )
}

/** Chooses the default playlist. The program shows it at once, also when the choice can't be stored. */
function chooseDefaultPlaylist(c: Container, playlists: readonly Playlist[], id: number | null) {
  const playlist = choosePlaylist(playlists, [id])
  if (playlist) selectPlaylist(c, playlist.id)
  return saveSettingWithNotice(c, defaultPlaylistSetting, id)
}

const texts = defineTexts({
  loadFailed: {
    en: 'Could not load playlists: ',
    fr: 'Impossible de charger les playlists : ',
    es: 'No se han podido cargar las listas: ',
    ar: 'تعذّر تحميل قوائم التشغيل: ',
  },
  none: {
    en: "You haven't added any playlists yet.",
    fr: "Tu n'as pas encore ajouté de playlist.",
    es: 'Aún no has añadido ninguna lista.',
    ar: 'لم تُضف أي قائمة تشغيل بعد.',
  },
  sourceHelp: {
    en: 'One IPTV source. Open it to change its address, sign-in details or guide URL.',
    fr: "Une source IPTV. Ouvre-la pour changer son adresse, ses identifiants ou l'URL de son guide.",
    es: 'Una fuente IPTV. Ábrela para cambiar su dirección, sus datos de acceso o la URL de su guía.',
    ar: 'مصدر IPTV واحد. افتحه لتغيير عنوانه أو بيانات الدخول أو رابط دليله.',
  },
  manageHint: {
    en: 'Add, rename, refresh, or delete playlists',
    fr: 'Ajouter, renommer, actualiser ou supprimer des playlists',
    es: 'Añadir, renombrar, actualizar o eliminar listas',
    ar: 'إضافة قوائم التشغيل أو إعادة تسميتها أو تحديثها أو حذفها',
  },
  manageHelp: {
    en: 'Add, edit or remove the IPTV sources this app loads channels from.',
    fr: "Ajoute, modifie ou retire les sources IPTV dont l'app charge les chaînes.",
    es: 'Añade, edita o quita las fuentes IPTV de las que la app carga los canales.',
    ar: 'أضف مصادر IPTV التي يحمّل التطبيق القنوات منها أو عدّلها أو أزلها.',
  },
  notEncrypted: {
    en: 'Playlist addresses and logins are kept on this device and are not encrypted.',
    fr: 'Les adresses et identifiants des playlists sont gardés sur cet appareil et ne sont pas chiffrés.',
    es: 'Las direcciones y los accesos de las listas se guardan en este dispositivo y no están cifrados.',
    ar: 'تُحفظ عناوين قوائم التشغيل وبيانات دخولها على هذا الجهاز دون تشفير.',
  },
  hiddenCategoriesHelp: {
    en: 'Categories you have hidden stay out of every list, grid and search.',
    fr: 'Les catégories que tu as masquées ne figurent dans aucune liste, grille ou recherche.',
    es: 'Las categorías que has ocultado no aparecen en ninguna lista, cuadrícula ni búsqueda.',
    ar: 'الفئات التي أخفيتها لا تظهر في أي قائمة أو شبكة أو بحث.',
  },
  hidden: counted({
    en: { zero: 'None hidden', other: '{n} hidden' },
    fr: { zero: 'Aucune masquée', other: '{n} masquée(s)' },
    es: { zero: 'Ninguna oculta', other: '{n} oculta(s)' },
    ar: { zero: 'لا توجد فئات مخفية', other: '{n} مخفية' },
  }),
  hiddenUnknown: {
    en: "Couldn't check",
    fr: 'Vérification impossible',
    es: 'No se ha podido comprobar',
    ar: 'تعذّر التحقق',
  },
  default: {
    en: 'Default playlist',
    fr: 'Playlist par défaut',
    es: 'Lista predeterminada',
    ar: 'قائمة التشغيل الافتراضية',
  },
  defaultHint: {
    en: 'Which playlist opens when the app starts',
    fr: "La playlist qui s'ouvre au démarrage de l'app",
    es: 'Qué lista se abre al arrancar la app',
    ar: 'قائمة التشغيل التي تُفتح عند بدء التطبيق',
  },
  defaultHelp: {
    en: 'The playlist the app opens with. Change it any time — your favourites and channel order stay with each playlist.',
    fr: "La playlist avec laquelle l'app s'ouvre. Change-la quand tu veux : tes favoris et l'ordre des chaînes restent avec chaque playlist.",
    es: 'La lista con la que se abre la app. Cámbiala cuando quieras: tus favoritos y el orden de los canales se quedan con cada lista.',
    ar: 'القائمة التي يُفتح بها التطبيق. غيّرها متى شئت: تبقى مفضلتك وترتيب القنوات مع كل قائمة.',
  },
  first: { en: 'First playlist', fr: 'Première playlist', es: 'Primera lista', ar: 'قائمة التشغيل الأولى' },
})
