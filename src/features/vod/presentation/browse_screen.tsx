import { useEffect, useLayoutEffect, useState } from 'react'
import { isNarrowLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { sectionAccents } from '../../../ui/backdrop/section_accents.ts'
import { SectionAmbientBackdrop } from '../../../ui/backdrop/section_ambient_backdrop.tsx'
import { whenUserActs } from '../../../ui/focus/user_acts.ts'
import { useBackHandler, usePage } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { openCategory } from '../application/browse_categories.ts'
import type { BrowseSection, Shelf } from '../application/browse_section.ts'
import { closeRail } from '../application/title_lists.ts'
import { rowOfCategory } from './all_titles.tsx'
import { BrowseContent } from './browse_content.tsx'
import { BrowseFocus } from './browse_focus.ts'
import { NoPlaylistPanel, PlaylistsFailedPanel } from './browse_panels.tsx'
import styles from './browse_screen.module.css'
import { RailsSkeleton } from './browse_skeletons.tsx'
import { CategoryChips } from './category_chips.tsx'
import { CategoryColumn } from './category_column.tsx'
import { SlidingColumn } from './sliding_column.tsx'

/** The films or the series of the selected playlist. */
export function BrowseScreen({ section }: { section: BrowseSection }) {
  const playlist = useWatch(effectivePlaylistId, latestOf)
  if (playlist.status === 'data' && playlist.value !== null)
    return <Browse key={playlist.value} shelf={{ section, playlistId: playlist.value }} />
  return (
    <div className={styles.screen}>
      <SectionAmbientBackdrop accent={sectionAccents[section]} />
      <div className={styles.body}>
        {playlist.status === 'loading' && <RailsSkeleton />}
        {playlist.status === 'error' && <PlaylistsFailedPanel section={section} error={playlist.error} />}
        {playlist.status === 'data' && <NoPlaylistPanel section={section} />}
      </div>
    </div>
  )
}

function Browse({ shelf }: { shelf: Shelf }) {
  const c = useContainer()
  const isNarrow = useLayout(isNarrowLayout)
  const [focus] = useState(() => new BrowseFocus(c, shelf))
  const category = valueOr(useWatch(openCategory(shelf), latestOf), null)
  const { tickersEnabled } = usePage()
  useBackHandler(() => {
    const closed = closeRail(c, shelf)
    if (closed !== null) focus.await(rowOfCategory(closed))
    return closed !== null
  })
  useEffect(() => whenUserActs(() => focus.stopAwaiting()), [focus])
  useLayoutEffect(() => {
    if (tickersEnabled) focus.comeBack()
  }, [focus, tickersEnabled])
  const content = <BrowseContent shelf={shelf} focus={focus} />
  return (
    <div className={styles.screen}>
      <SectionAmbientBackdrop accent={category ? tintOf(category.name) : sectionAccents[shelf.section]} />
      <div className={styles.body}>
        {isNarrow ? (
          <>
            <div className={styles.chips}>
              <CategoryChips shelf={shelf} focus={focus} />
            </div>
            {content}
          </>
        ) : (
          <SlidingColumn isOpenAtFirst={!focus.isAwaiting} column={<CategoryColumn shelf={shelf} focus={focus} />}>
            {content}
          </SlidingColumn>
        )}
      </div>
    </div>
  )
}

/** The colour of a category's backdrop, taken from its name. */
function tintOf(name: string) {
  let hash = 0
  for (const character of name) hash = (hash * 31 + character.codePointAt(0)!) % 360
  // Red is left out, since it means that something is wrong.
  const hue = hash <= 20 || hash >= 340 ? 25 : hash
  return { colour: `hsl(${hue} 65% 57%)`, x: 0, y: 0 }
}
