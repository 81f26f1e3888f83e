import { useMemo } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Category } from '../../../database/records.ts'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { useLanguage } from '../../../ui/language.ts'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { activeLiveCategoryId } from '../application/channel_lists.ts'
import { categoryKey } from './category_key.ts'
import styles from './category_list.module.css'
import { hideCategory } from './hide_category.tsx'

/** "All channels" and the categories, the chosen one marked. */
export function CategoryList({
  categories,
  rowHeight,
  paddingEnd,
  onSelect,
  onLeave,
  ...zone
}: Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'onMoved' | 'autofocus'> & {
  categories: readonly Category[]
  rowHeight: number
  paddingEnd: number
  onSelect: (categoryId: number | null) => void
  /** Before it asks whether a category is to be hidden. */
  onLeave?: () => void
}) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = categoryTexts(useLanguage())
  const rows = useMemo(() => [null, ...categories], [categories])
  const height = rowHeight * shownTextScale()
  const hide = (category: Category) => {
    onLeave?.()
    hideCategory(c, navigator, category)
  }
  return (
    <div className={styles.list}>
      <h2 className={styles.heading}>{text.categories}</h2>
      <RowList
        {...zone}
        memoryKey={{ scope: 'liveTv', section: zone.zoneId }}
        policy="selectedFirst"
        preferredKey={() => categoryKey(c.read(activeLiveCategoryId))}
        rows={rows}
        rowKey={keyOf}
        rowHeight={height}
        paddingEnd={paddingEnd}
        className={styles.rows}
        style={{ flexBasis: rows.length * height + paddingEnd }}
      >
        {(category, _, node) => <CategoryRow category={category} node={node} onSelect={onSelect} onHide={hide} />}
      </RowList>
      {categories.length === 0 && <p className={styles.none}>{text.none}</p>}
    </div>
  )
}

const keyOf = (category: Category | null) => categoryKey(category?.id ?? null)

function CategoryRow({
  category,
  node,
  onSelect,
  onHide,
}: {
  category: Category | null
  node: FocusNode
  onSelect: (categoryId: number | null) => void
  onHide: (category: Category) => void
}) {
  const text = categoryTexts(useLanguage())
  const id = category?.id ?? null
  const isSelected = useWatch(activeLiveCategoryId, (active) => active === id)
  const press = usePress({
    node,
    onSelect: () => onSelect(id),
    onLongPress: category ? () => onHide(category) : undefined,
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

export const categoryTexts = defineTexts({
  categories: { en: 'CATEGORIES', fr: 'CATÉGORIES', es: 'CATEGORÍAS', ar: 'الفئات' },
  allChannels: { en: 'All channels', fr: 'Toutes les chaînes', es: 'Todos los canales', ar: 'كل القنوات' },
  none: {
    en: 'No categories yet',
    fr: "Aucune catégorie pour l'instant",
    es: 'Aún no hay categorías',
    ar: 'لا توجد فئات بعد',
  },
})
