import { useEffect, useState } from 'react'
import { isNarrowLandscape, isTvLayout } from '../../../core/device/layout.ts'
import { latestOf } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { expiryStripZone } from '../../playlists/shared/playlist_expiry_strip.tsx'
import { activeLiveCategoryId, visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { ShownPlaylist } from '../../library/shared/shown_playlist.tsx'
import styles from './categories_column.module.css'
import { categoryOfKey } from '../shared/category_key.ts'
import { CategoryList } from '../shared/category_list.tsx'
import { CategorySteps } from '../shared/category_steps.ts'
import { PanelZone } from '../shared/panel_zone.tsx'
import { toggleCategoryHidden } from './hide_category.tsx'
import { LiveErrorPanel } from '../shared/live_error_panel.tsx'

/** The column of categories. As the focus moves through it, the list beside it shows each category's channels. */
export function CategoriesColumn() {
  const c = useContainer()
  const navigator = useNavigator()
  const categories = useWatch(visibleLiveCategories, latestOf)
  const rowHeight = useLayout((screen) => (isTvLayout(screen) ? 72 : isNarrowLandscape(screen) ? 48 : 44))
  const bottomInset = useShellBottomInset()
  const select = (id: number | null) => selectLiveCategory(c, id)
  const [steps] = useState(() => new CategorySteps((key) => select(categoryOfKey(key))))
  useEffect(() => () => steps.finish(), [steps])
  const zone = { zoneId: 'liveTv.categories', neighbours: { end: 'liveTv.channels', passThrough: 'start' } } as const
  if (categories.status === 'error') {
    return (
      <PanelZone {...zone} status="error">
        {(node) => <LiveErrorPanel error={categories.error} node={node} />}
      </PanelZone>
    )
  }
  if (categories.status === 'loading') {
    // Gives the focus to this placeholder while the categories load. Otherwise the channels would get it if they came
    // first.
    return (
      <PanelZone {...zone} status="loading" autofocus>
        {() => (
          <div className={styles.skeleton}>
            {Array.from({ length: 9 }, (_, i) => (
              <SkeletonBlock key={i} width={i === 0 ? '60%' : undefined} height={rowHeight - 8} />
            ))}
          </div>
        )}
      </PanelZone>
    )
  }
  return (
    <div className={styles.column}>
      <ShownPlaylist className={styles.playlist} />
      <CategoryList
        zoneId="liveTv.categories"
        autofocus
        categories={categories.value}
        chosen={activeLiveCategoryId}
        neighbours={{ above: expiryStripZone, end: 'liveTv.channels', passThrough: 'start' }}
        onMoved={(key) => steps.moveTo(key)}
        onSelect={select}
        onLongPress={(category) => toggleCategoryHidden(c, navigator, category)}
        rowHeight={rowHeight}
        paddingEnd={16 + bottomInset}
      />
    </div>
  )
}
