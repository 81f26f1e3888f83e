import { useContainer } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { StatusPanel } from '../../../ui/controls/status_panel.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { openChannelPlayer } from '../../playback/application/live_preview.ts'
import { recentChannels } from '../../library/application/own_lists.ts'
import { LiveChannelRow, useChannelRowLabel } from '../shared/live_channel_row.tsx'
import { OwnListPage } from './own_list_page.tsx'

/** The channels watched last, to go back to one with a single press. */
export function RecentsScreen() {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const labelOf = useChannelRowLabel()
  const browse = { label: text.browse, autofocus: true, onSelect: () => navigator.open('/live') }
  return (
    <OwnListPage
      section="recents"
      title={text.recentlyWatched}
      summary={({ length }) => localizations(language).playlistChannelCount(length)}
      channels={recentChannels}
      empty={<StatusPanel icon="noRecents" title={text.empty} message={text.emptyHint} action={browse} />}
      labelOf={(channel) => labelOf(channel, false)}
      onSelect={(channel) => openChannelPlayer(c, navigator, channel)}
    >
      {(channel) => <LiveChannelRow channel={channel} density="comfortable" />}
    </OwnListPage>
  )
}

const texts = defineTexts({
  browse: { en: 'Browse channels', fr: 'Parcourir les chaînes', es: 'Explorar canales', ar: 'تصفّح القنوات' },
  empty: { en: 'Nothing here yet', fr: 'Rien ici pour le moment', es: 'Aún no hay nada aquí', ar: 'لا شيء هنا بعد' },
  emptyHint: {
    en: 'Channels you play will appear here. The 20 most recent are kept.',
    fr: 'Les chaînes que tu regardes apparaissent ici. Les 20 dernières sont gardées.',
    es: 'Aquí aparecerán los canales que veas. Se guardan los 20 más recientes.',
    ar: 'ستظهر هنا القنوات التي تشاهدها. تُحفظ آخر 20 قناة.',
  },
})
