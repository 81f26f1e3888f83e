import { localizations } from '../../../core/translations/app_localizations.ts'
import { counted } from '../../../core/translations/counted.ts'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { StatusPanel } from '../../../ui/controls/status_panel.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { guideLocation } from '../../locations.ts'
import { catchupChannels } from '../../library/application/own_lists.ts'
import { LiveChannelRow } from '../shared/live_channel_row.tsx'
import styles from './catchup_screen.module.css'
import { OwnListPage } from './own_list_page.tsx'

/** The channels that have an archive. Choosing one opens the guide, which leads to its past programmes. */
export function CatchupScreen() {
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const daysText = (days: number) => (days > 0 ? text.days(days) : text.available)
  const recents = { label: text.recentlyWatched, onSelect: () => navigator.open('/recents') }
  return (
    <OwnListPage
      section="catchup"
      title={text.title}
      summary={(channels) => {
        const { length } = channels
        const count = localizations(language).playlistChannelCount(length)
        const longest = channels.reduce((days, channel) => Math.max(days, archiveDays(channel)), 0)
        return `${count} · ${daysText(longest)}`
      }}
      channels={catchupChannels}
      empty={
        <StatusPanel
          icon="noRecents"
          title={text.empty}
          message={text.emptyHint}
          action={{ ...recents, autofocus: true }}
        />
      }
      labelOf={(channel) => `${normalisedTitle(channel).title}, ${daysText(archiveDays(channel))}`}
      onSelect={(channel) => navigator.open(guideLocation(channel.id))}
      above={{
        zoneId: recentsZone,
        content: (
          <FocusZoneRegion
            zoneId={recentsZone}
            memoryKey={{ scope: 'catchup', section: 'recents' }}
            itemKeys={recentsKeys}
            neighbours={{ below: 'catchup.channels' }}
            className={styles.above}
          >
            {(zone) => (
              <>
                <FocusSurfaceButton {...recents} node={zone.nodeFor('recents')} icon="catchup" />
                <p className={styles.hint}>{text.hint}</p>
              </>
            )}
          </FocusZoneRegion>
        ),
      }}
    >
      {(channel) => <LiveChannelRow channel={channel} density="comfortable" about={daysText(archiveDays(channel))} />}
    </OwnListPage>
  )
}

const recentsZone = 'catchup.recents'
const recentsKeys = ['recents']

const dayMs = 24 * 60 * 60 * 1000
const archiveDays = ({ tvArchiveDuration }: ListedChannel) => Math.trunc(tvArchiveDuration / dayMs)

const texts = defineTexts({
  title: { en: 'Catch-up', fr: 'Replay', es: 'Diferido', ar: 'المشاهدة المؤجلة' },
  days: counted({
    en: { one: '1 day of catch-up', other: '{n} days of catch-up' },
    fr: { zero: 'aucun jour de replay', one: '1 jour de replay', other: '{n} jours de replay' },
    es: { one: '1 día en diferido', other: '{n} días en diferido' },
    ar: {
      one: 'يوم واحد من إعادة المشاهدة',
      two: 'يومان من إعادة المشاهدة',
      few: '{n} أيام من إعادة المشاهدة',
      many: '{n} يوماً من إعادة المشاهدة',
      other: '{n} يوم من إعادة المشاهدة',
    },
  }),
  available: {
    en: 'Catch-up available',
    fr: 'Replay disponible',
    es: 'Diferido disponible',
    ar: 'إعادة المشاهدة متاحة',
  },
  hint: {
    en: "Open a channel's guide, then choose a programme from the past few days.",
    fr: "Ouvre le guide d'une chaîne, puis choisis un programme des derniers jours.",
    es: 'Abre la guía de un canal y elige un programa de los últimos días.',
    ar: 'افتح دليل قناة، ثم اختر برنامجًا من الأيام القليلة الماضية.',
  },
  empty: {
    en: 'No catch-up channels',
    fr: 'Aucune chaîne en replay',
    es: 'No hay canales en diferido',
    ar: 'لا توجد قنوات للمشاهدة المؤجلة',
  },
  emptyHint: {
    en: 'None of the channels in this playlist support catch-up. Your provider would need to enable tv_archive on the stream.',
    fr: 'Aucune chaîne de cette playlist ne propose le replay. Ton fournisseur devrait activer tv_archive sur le flux.',
    es: 'Ningún canal de esta lista admite diferido. Tu proveedor tendría que activar tv_archive en la señal.',
    ar: 'لا تدعم أي قناة في هذه القائمة المشاهدة المؤجلة. على المزوّد تفعيل tv_archive للبث.',
  },
})
