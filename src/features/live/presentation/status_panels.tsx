import { useEffect, useRef } from 'react'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { StatusPanel, VodStatusPanel } from '../../../ui/controls/status_panel.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { changeEditMode, startEditing } from '../../library/application/edit_mode.ts'
import { categoryTexts } from '../shared/category_list.tsx'
import { playlistChannelCount } from '../../library/application/playlist_counts.ts'

/** Tells why the list has no channels: this category has none, all are hidden, or the provider sent none. */
export function ChannelsEmptyState({ playlistId, node }: { playlistId: number; node?: FocusNode }) {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  const hasOthers = useWatch(visibleLiveChannels, (channels) => valueOr(latestOf(channels), []).length > 0)
  const count = valueOr(useWatch(playlistChannelCount(playlistId), latestOf), 0)
  const isShown = useRef(false)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  const refresh = () => {
    c.read(playlistWork)
      .refreshPlaylist(playlistId, undefined, false)
      .catch(() => isShown.current && showAppSnackBar(c, text.refreshFailed))
  }
  if (hasOthers) {
    const action = { label: categoryTexts(language).allChannels, node, onSelect: () => selectLiveCategory(c, null) }
    return <StatusPanel icon="noChannels" title={text.emptyCategory} action={action} />
  }
  if (count > 0) {
    const showHidden = () => {
      startEditing(c)
      changeEditMode(c, { showsHiddenCategories: true })
    }
    const action = { label: text.showHidden, node, onSelect: showHidden }
    return <StatusPanel icon="hidden" title={text.allHidden} message={text.allHiddenHint} action={action} />
  }
  return (
    <StatusPanel
      icon="noChannels"
      title={text.noChannels}
      message={text.noChannelsHint}
      action={{ label: text.refreshNow, node, onSelect: refresh }}
    />
  )
}

export function NoPlaylist() {
  const navigator = useNavigator()
  const text = texts(useLanguage())
  return (
    <VodStatusPanel
      icon="noPlaylists"
      title={text.noPlaylist}
      message={text.noPlaylistMessage}
      action={{ label: text.addFirstPlaylist, autofocus: true, onSelect: () => navigator.open('/playlists') }}
    />
  )
}

const texts = defineTexts({
  emptyCategory: {
    en: 'No channels in this category',
    fr: 'Aucune chaîne dans cette catégorie',
    es: 'No hay canales en esta categoría',
    ar: 'لا توجد قنوات في هذه الفئة',
  },
  allHidden: {
    en: 'All channels are hidden',
    fr: 'Toutes les chaînes sont masquées',
    es: 'Todos los canales están ocultos',
    ar: 'كل القنوات مخفية',
  },
  allHiddenHint: {
    en: 'You hid them yourself. Mark those that you want back, and show them again.',
    fr: 'Tu les as masquées toi-même. Sélectionne celles que tu veux revoir, puis affiche-les de nouveau.',
    es: 'Los ocultaste tú. Marca los que quieras recuperar y vuelve a mostrarlos.',
    ar: 'أنت من أخفاها. حدّد ما تريد استعادته منها ثم اعرضه من جديد.',
  },
  showHidden: { en: 'Show hidden', fr: 'Afficher les masquées', es: 'Mostrar ocultos', ar: 'عرض المخفية' },
  noChannels: {
    en: 'No channels in this playlist',
    fr: 'Aucune chaîne dans cette playlist',
    es: 'No hay canales en esta playlist',
    ar: 'لا توجد قنوات في قائمة التشغيل هذه',
  },
  noChannelsHint: {
    en: 'Refresh to pull the latest from your provider, or check the playlist credentials in Settings.',
    fr: 'Actualise pour récupérer les dernières données de ton fournisseur, ou vérifie les identifiants de la playlist dans les Réglages.',
    es: 'Actualiza para traer lo último de tu proveedor o revisa las credenciales de la playlist en Ajustes.',
    ar: 'حدّث لجلب أحدث البيانات من مزوّدك، أو تحقّق من بيانات اعتماد قائمة التشغيل في الإعدادات.',
  },
  refreshFailed: {
    en: 'Refresh failed.',
    fr: "Échec de l'actualisation.",
    es: 'Error al actualizar.',
    ar: 'فشل التحديث.',
  },
  noPlaylist: {
    en: 'Your channels live here',
    fr: "C'est ici que vivront tes chaînes",
    es: 'Aquí vivirán tus canales',
    ar: 'هنا مكان قنواتك',
  },
  noPlaylistMessage: {
    en: 'Add a playlist to start watching. We support Xtream Codes and M3U URLs.',
    fr: 'Ajoute une playlist pour commencer à regarder. Nous prenons en charge Xtream Codes et les URL M3U.',
    es: 'Añade una playlist para empezar a ver. Admitimos Xtream Codes y URL M3U.',
    ar: 'أضف قائمة تشغيل لتبدأ المشاهدة. ندعم Xtream Codes وروابط M3U.',
  },
  addFirstPlaylist: {
    en: 'Add a playlist',
    fr: 'Ajouter une playlist',
    es: 'Añadir una playlist',
    ar: 'إضافة قائمة تشغيل',
  },
})
