import { useEffect, useState } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { latestOf } from '../../../core/state/async.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Category } from '../../../database/records.ts'
import { isTvLayout, isNarrowLandscape } from '../../../core/device/layout.ts'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { activeLiveCategoryId, visibleLiveCategories } from '../application/channel_lists.ts'
import { selectLiveCategory } from '../application/chosen_category.ts'
import styles from './categories_column.module.css'
import { categoryKey, categoryOfKey } from './category_key.ts'
import { CategorySteps } from './category_steps.ts'
import { confirmAndHideCategory } from './hide_category.tsx'
import { LiveErrorPanel } from './status_panels.tsx'

/** Whoever walks through it sees each category's channels beside it. */
export function CategoriesColumn({ playlistId }: { playlistId: number }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const categories = useWatch(visibleLiveCategories, latestOf)
  const height = useLayout((screen) => (isTvLayout(screen) ? 72 : isNarrowLandscape(screen) ? 48 : 44))
  const bottomInset = useShellBottomInset()
  const [steps] = useState(() => new CategorySteps((key) => selectLiveCategory(c, categoryOfKey(key))))
  useEffect(() => () => steps.finish(), [steps])
  if (categories.status === 'error') return <LiveErrorPanel error={categories.error} />
  if (categories.status === 'loading') return <CategoriesSkeleton rowHeight={height} />
  const rows = [null, ...categories.value]
  return (
    <div className={styles.column}>
      <h2 className={styles.heading}>{text.categories}</h2>
      <RowList
        zoneId="liveTv.categories"
        memoryKey={{ scope: 'liveTv', section: 'categories', ownerId: playlistId }}
        policy="selectedFirst"
        preferredKey={() => categoryKey(c.read(activeLiveCategoryId))}
        neighbours={{ end: 'liveTv.channels', passThrough: 'start' }}
        onMoved={(key) => steps.moveTo(key)}
        rows={rows}
        rowKey={keyOf}
        rowHeight={height * shownTextScale()}
        paddingEnd={16 + bottomInset}
        className={styles.list}
      >
        {(category, _, node) => <CategoryRailRow category={category} node={node} />}
      </RowList>
      {categories.value.length === 0 && <p className={styles.none}>{text.none}</p>}
    </div>
  )
}

const keyOf = (category: Category | null) => categoryKey(category?.id ?? null)

function CategoryRailRow({ category, node }: { category: Category | null; node: FocusNode }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const id = category?.id ?? null
  const isSelected = useWatch(activeLiveCategoryId, (active) => active === id)
  const hide = (hidden: Category) => void confirmAndHideCategory(c, navigator, hidden).catch(reportError)
  const press = usePress({
    node,
    onSelect: () => selectLiveCategory(c, id),
    onLongPress: category ? () => hide(category) : undefined,
  })
  return (
    <div
      className={styles.row}
      role="button"
      aria-pressed={isSelected}
      data-selected={isSelected || undefined}
      {...press}
    >
      <span className={styles.label} dir="auto">
        {category?.name ?? text.allChannels}
      </span>
    </div>
  )
}

function CategoriesSkeleton({ rowHeight }: { rowHeight: number }) {
  return (
    <div className={styles.skeleton}>
      {Array.from({ length: 9 }, (_, i) => (
        <SkeletonBlock key={i} width={i === 0 ? '60%' : undefined} height={rowHeight - 8} />
      ))}
    </div>
  )
}

const texts = defineTexts({
  categories: { en: 'CATEGORIES', fr: 'CATÉGORIES', es: 'CATEGORÍAS', ar: 'الفئات' },
  allChannels: { en: 'All channels', fr: 'Toutes les chaînes', es: 'Todos los canales', ar: 'كل القنوات' },
  none: {
    en: 'No categories yet',
    fr: "Aucune catégorie pour l'instant",
    es: 'Aún no hay categorías',
    ar: 'لا توجد فئات بعد',
  },
})
