import { useMemo, type ComponentProps } from 'react'
import type { Provider } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Category } from '../../../database/records.ts'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import { runTextAtRest } from '../../../ui/controls/running_text.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { isEditing } from '../../library/application/edit_mode.ts'
import { categoryKey } from './category_key.ts'
import styles from './category_list.module.css'

/** "All channels" and the categories, the chosen one marked. */
export function CategoryList({
  categories,
  chosen,
  rowHeight,
  paddingEnd,
  onSelect,
  onLongPress,
  ...zone
}: Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'onMoved' | 'autofocus'> & {
  categories: readonly Category[]
  /** The chosen category, or null for all channels. */
  chosen: Provider<number | null>
  rowHeight: number
  paddingEnd: number
  onSelect: (categoryId: number | null) => void
  onLongPress?: (category: Category) => void
}) {
  const c = useContainer()
  const text = categoryTexts(useLanguage())
  const rows = useMemo(() => [null, ...categories], [categories])
  const height = rowHeight * shownTextScale()
  return (
    <div className={styles.list}>
      <h2 className={styles.heading}>{text.categories}</h2>
      <RowList
        {...zone}
        memoryKey={{ scope: 'liveTv', section: zone.zoneId }}
        policy="selectedFirst"
        preferredKey={() => categoryKey(c.read(chosen))}
        onFocus={runTextAtRest}
        rows={rows}
        rowKey={keyOf}
        rowHeight={height}
        paddingEnd={paddingEnd}
        className={styles.rows}
        style={{ flexBasis: rows.length * height + paddingEnd }}
      >
        {(category, _, node) => <CategoryRow {...{ category, node, chosen, onSelect, onLongPress }} />}
      </RowList>
      {categories.length === 0 && <p className={styles.none}>{text.none}</p>}
    </div>
  )
}

const keyOf = (category: Category | null) => categoryKey(category?.id ?? null)

function CategoryRow({
  category,
  node,
  chosen,
  onSelect,
  onLongPress,
}: Pick<ComponentProps<typeof CategoryList>, 'chosen' | 'onSelect' | 'onLongPress'> & {
  category: Category | null
  node: FocusNode
}) {
  const text = categoryTexts(useLanguage())
  const id = category?.id ?? null
  const name = category?.name ?? text.allChannels
  const isSelected = useWatch(chosen, (active) => active === id)
  const isEdited = useWatch(isEditing)
  const hasToggle = category && onLongPress && (isEdited || category.isHidden)
  const press = usePress({
    node,
    onSelect: () => onSelect(id),
    onLongPress: category && onLongPress ? () => onLongPress(category) : undefined,
  })
  return (
    <div
      className={styles.row}
      role="button"
      aria-label={name}
      aria-pressed={isSelected}
      data-selected={isSelected || undefined}
      data-hidden={category?.isHidden || undefined}
      {...press}
    >
      <span className={styles.label} dir="auto">
        {name}
      </span>
      {hasToggle && (
        <span
          className={category.isHidden ? styles.show : styles.hide}
          role="button"
          aria-label={category.isHidden ? undefined : text.hideCategory}
          // Keeps the press from the row. When the button is held, the row would also call `onLongPress`.
          onPointerDown={(event) => event.stopPropagation()}
          onClick={(event) => {
            event.stopPropagation()
            onLongPress(category)
          }}
        >
          {category.isHidden ? text.show : <Icon name="hide" size={20} />}
        </span>
      )}
    </div>
  )
}

export const categoryTexts = defineTexts({
  categories: { en: 'CATEGORIES', fr: 'CATÉGORIES', es: 'CATEGORÍAS', ar: 'الفئات' },
  allChannels: { en: 'All channels', fr: 'Toutes les chaînes', es: 'Todos los canales', ar: 'كل القنوات' },
  hideCategory: {
    en: 'Hide category',
    fr: 'Masquer la catégorie',
    es: 'Ocultar categoría',
    ar: 'إخفاء التصنيف',
  },
  none: {
    en: 'No categories yet',
    fr: "Aucune catégorie pour l'instant",
    es: 'Aún no hay categorías',
    ar: 'لا توجد فئات بعد',
  },
})
