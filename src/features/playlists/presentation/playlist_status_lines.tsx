import { latestOf } from '../../../core/state/async.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { counted } from '../../../core/translations/counted.ts'
import { defineTexts, formatCount, numberFormatLocale } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { relativeAgoText } from '../../../ui/relative_ago.ts'
import { guideRefreshingPlaylists } from '../../epg/application/epg_refresh_state.ts'
import {
  playlistChannelCount,
  playlistMatchedChannelCount,
  playlistProgrammeCount,
} from '../../library/application/playlist_counts.ts'
import {
  accountDaysLeft,
  providerAccountState,
  type ProviderAccountState,
} from '../../library/application/provider_account.ts'
import { refreshedText } from '../shared/refreshed_text.ts'
import styles from './playlist_status_lines.module.css'

/** How many channels there are, and how old the list is. */
export function PlaylistChannelsLine({ playlist: { id, lastRefreshedAt } }: { playlist: Playlist }) {
  const language = useLanguage()
  const text = texts(language)
  const count = useWatch(playlistChannelCount(id), latestOf)
  const channels =
    count.status === 'data'
      ? localizations(language).playlistChannelCount(count.value)
      : (count.status === 'loading' ? '… ' : '— ') + text.ofChannels
  return <div className={styles.channels}>{`${channels}  ·  ${refreshedText(lastRefreshedAt, language)}`}</div>
}

/** How much of a guide there is, how old it is, and how many channels it covers. */
export function PlaylistEpgLine({ playlist: { id, epgLastRefreshedAt } }: { playlist: Playlist }) {
  const text = texts(useLanguage())
  const isRefreshing = useWatch(guideRefreshingPlaylists, (ids) => ids.has(id))
  return (
    <div className={styles.guide} data-fetched={isRefreshing || epgLastRefreshedAt !== null || undefined}>
      <Icon name="guide" size={16} />
      {isRefreshing ? text.refreshingGuide : <GuideState id={id} refreshedAt={epgLastRefreshedAt} />}
    </div>
  )
}

function GuideState({ id, refreshedAt }: { id: number; refreshedAt: Date | null }) {
  const language = useLanguage()
  const text = texts(language)
  const programmes = useWatch(playlistProgrammeCount(id), latestOf)
  if (programmes.status === 'loading') return text.guideLoading
  if (programmes.status === 'error') return text.guideError
  const count = formatCount(language, programmes.value)
  if (!refreshedAt) {
    return (
      <span className={styles.cut}>{programmes.value === 0 ? text.guideNotFetched : text.guidePending(count)}</span>
    )
  }
  return (
    <>
      <span className={styles.cut}>
        {(programmes.value === 0 ? text.noProgrammes : text.programmes(count)) + relativeAgoText(refreshedAt, language)}
      </span>
      {programmes.value > 0 && <EpgCoverageChip id={id} />}
    </>
  )
}

/** The share of channels that have a guide. */
function EpgCoverageChip({ id }: { id: number }) {
  const language = useLanguage()
  const matched = useWatch(playlistMatchedChannelCount(id), latestOf)
  const channels = useWatch(playlistChannelCount(id), latestOf)
  if (matched.status !== 'data' || channels.status !== 'data' || channels.value === 0) return null
  const share = matched.value / channels.value
  const percent = new Intl.NumberFormat(numberFormatLocale(language), { style: 'percent' }).format(share)
  return (
    <span className={styles.chip} data-level={epgCoverageLevel(share)}>
      <span className={styles.dot} />
      {percent}
    </span>
  )
}

const epgCoverageLevel = (share: number) => (share < 0.3 ? 'low' : share < 0.7 ? 'mid' : 'high')

/** What the provider says about the user's account, once the provider has been asked. */
export function ProviderAccountBadge({ playlist }: { playlist: Playlist }) {
  const language = useLanguage()
  const text = texts(language)
  const state = providerAccountState(playlist)
  if (state === 'unknown') return null
  const daysLeft = accountDaysLeft(playlist)
  const expiry = localizations(language).accountExpiresIn(daysLeft)
  const label = {
    active: playlist.accountExpiresAt ? expiry : text.active,
    expiringSoon: expiry,
    expired: text.expired,
    banned: text.suspended,
    trial: text.trial(daysLeft),
  }[state]
  return (
    <div className={styles.account} data-state={state}>
      <Icon name={accountIcons[state]} size={16} />
      <span>{label}</span>
    </div>
  )
}

const accountIcons: Record<Exclude<ProviderAccountState, 'unknown'>, IconName> = {
  active: 'checked',
  expiringSoon: 'endsSoon',
  expired: 'failed',
  banned: 'cancelled',
  trial: 'endsSoon',
}

const texts = defineTexts({
  ofChannels: { en: 'channels', fr: 'chaînes', es: 'canales', ar: 'قنوات' },
  refreshingGuide: {
    en: 'Refreshing EPG…',
    fr: 'Actualisation du guide…',
    es: 'Actualizando la guía…',
    ar: 'جارٍ تحديث EPG…',
  },
  guideLoading: { en: 'EPG: …', fr: 'EPG : …', es: 'EPG: …', ar: 'EPG: …' },
  guideError: { en: 'EPG: error', fr: 'EPG : erreur', es: 'EPG: error', ar: 'EPG: خطأ' },
  guideNotFetched: {
    en: 'EPG: not yet fetched',
    fr: 'EPG : pas encore récupéré',
    es: 'EPG: aún no obtenida',
    ar: 'EPG: لم يُجلب بعد',
  },
  guidePending: {
    en: (count: string) => `EPG: ${count} programmes (refresh pending)`,
    fr: (count) => `EPG : ${count} programmes (actualisation en attente)`,
    es: (count) => `EPG: ${count} programas (actualización pendiente)`,
    ar: (count) => `EPG: ${count} برنامج (بانتظار التحديث)`,
  },
  noProgrammes: {
    en: 'EPG: 0 programmes · ',
    fr: 'EPG : 0 programme · ',
    es: 'EPG: 0 programas · ',
    ar: 'EPG: 0 برنامج · ',
  },
  programmes: {
    en: (count: string) => `EPG: ${count} programmes · `,
    fr: (count) => `EPG : ${count} programmes · `,
    es: (count) => `EPG: ${count} programas · `,
    ar: (count) => `EPG: ${count} برنامج · `,
  },
  active: { en: 'Active', fr: 'Actif', es: 'Activo', ar: 'نشط' },
  expired: { en: 'Expired', fr: 'Expiré', es: 'Caducado', ar: 'منتهي' },
  suspended: { en: 'Suspended', fr: 'Suspendu', es: 'Suspendido', ar: 'موقوف' },
  trial: counted({
    en: { zero: 'Trial · ends today', one: 'Trial · 1 day left', other: 'Trial · {n} days left' },
    fr: {
      zero: "Essai · se termine aujourd'hui",
      one: 'Essai · encore 1 jour',
      other: 'Essai · encore {n} jours',
    },
    es: { zero: 'Prueba · termina hoy', one: 'Prueba · queda 1 día', other: 'Prueba · quedan {n} días' },
    ar: {
      zero: 'تجريبي · ينتهي اليوم',
      one: 'تجريبي · يوم متبقٍ',
      two: 'تجريبي · يومان متبقيان',
      few: 'تجريبي · {n} أيام متبقية',
      many: 'تجريبي · {n} يومًا متبقيًا',
      other: 'تجريبي · {n} يوم متبقٍ',
    },
  }),
})
