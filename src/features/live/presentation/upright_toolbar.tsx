import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { showAppBottomSheet, useClosePopup } from '../../../ui/popups/popups.tsx'
import { searchLocation } from '../../locations.ts'
import { activeLiveCategoryId, visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { finishEditing } from '../application/channel_moves.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { isEditing, startEditing } from '../../library/application/edit_mode.ts'
import { ShownPlaylist } from '../../library/shared/shown_playlist.tsx'
import { CategoryList, categoryTexts } from '../shared/category_list.tsx'
import { EditStrip } from './edit_strip.tsx'
import { toggleCategoryHidden } from './hide_category.tsx'
import styles from './upright_toolbar.module.css'

/** The buttons that an upright phone has in place of the column of categories. */
export function UprightToolbar() {
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const chosen = useWatch(activeLiveCategoryId)
  const categories = valueOr(useWatch(visibleLiveCategories, latestOf), [])
  const c = useContainer()
  const isEdited = useWatch(isEditing)
  return (
    <div>
      <ShownPlaylist className={styles.playlist} />
      <div className={styles.toolbar}>
        <FocusSurfaceButton
          label={text.filter}
          className={styles.category}
          onSelect={() => void showAppBottomSheet(navigator, () => <CategoryPicker />).catch(reportError)}
        >
          <span className={styles.name} dir="auto">
            {categories.find(({ id }) => id === chosen)?.name ?? categoryTexts(language).allChannels}
          </span>
          <Icon name="expand" size={18} className={styles.caret} />
        </FocusSurfaceButton>
        <FocusSurfaceButton
          label={text.search}
          className={styles.search}
          onSelect={() => navigator.open(searchLocation('channels'))}
        >
          <Icon name="search" size={20} />
        </FocusSurfaceButton>
        <FocusSurfaceButton
          label={isEdited ? text.doneEditing : text.editChannels}
          tone={isEdited ? 'accent' : 'surface'}
          className={styles.edit}
          onSelect={() => (isEdited ? finishEditing(c) : startEditing(c))}
        >
          {isEdited ? text.done : text.edit}
        </FocusSurfaceButton>
      </div>
      {isEdited && <EditStrip />}
    </div>
  )
}

function CategoryPicker() {
  const c = useContainer()
  const navigator = useNavigator()
  const close = useClosePopup()
  const categories = valueOr(useWatch(visibleLiveCategories, latestOf), [])
  return (
    <div className={styles.picker}>
      <CategoryList
        zoneId="liveTv.categoryPicker"
        categories={categories}
        chosen={activeLiveCategoryId}
        rowHeight={52}
        paddingEnd={16}
        onSelect={(id) => {
          close()
          selectLiveCategory(c, id)
        }}
        onLongPress={(category) => {
          if (!category.isHidden) close()
          toggleCategoryHidden(c, navigator, category)
        }}
      />
    </div>
  )
}

const texts = defineTexts({
  edit: { en: 'Edit', fr: 'Modifier', es: 'Editar', ar: 'تحرير' },
  filter: {
    en: 'Filter by category',
    fr: 'Filtrer par catégorie',
    es: 'Filtrar por categoría',
    ar: 'التصفية حسب الفئة',
  },
  search: { en: 'Search channels', fr: 'Rechercher des chaînes', es: 'Buscar canales', ar: 'البحث في القنوات' },
})
