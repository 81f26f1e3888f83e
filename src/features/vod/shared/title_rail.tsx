import { useCallback, useEffect, type ComponentProps } from 'react'
import type { ListedTitle } from '../../../database/title_dao.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { BrowseSection } from '../application/browse_section.ts'
import { PosterRail } from './poster_rail.tsx'
import { posterTileWidth, useTileWidth } from './rail_sizes.ts'
import { TitleTile } from './title_tile.tsx'

export const titleKey = ({ id }: ListedTitle) => String(id)

/** Films or series side by side. */
export function TitleRail({
  section,
  titles,
  onNearEnd,
  ...rail
}: Omit<ComponentProps<typeof PosterRail<ListedTitle>>, 'items' | 'itemKey' | 'tileWidth' | 'children'> & {
  section: BrowseSection
  titles: readonly ListedTitle[]
  /** Called when one of the last titles is about to be seen. */
  onNearEnd?: () => void
}) {
  const tileWidth = useTileWidth((screen, room) => posterTileWidth(screen, titles.length, room))
  return (
    <PosterRail {...rail} items={titles} itemKey={titleKey} tileWidth={tileWidth} reuses>
      {useDrawTitle(section, titles, 5, onNearEnd)}
    </PosterRail>
  )
}

/** Gives a function that draws the titles of a rail or grid. Titles near its end call `onNearEnd`. */
export function useDrawTitle(
  section: BrowseSection,
  titles: readonly ListedTitle[],
  lastOnes: number,
  onNearEnd?: () => void,
) {
  return useCallback(
    (title: ListedTitle, node: FocusNode) => (
      <>
        <TitleTile section={section} title={title} node={node} />
        {onNearEnd && titles.includes(title, -lastOnes) && <NearEnd onReached={onNearEnd} />}
      </>
    ),
    [section, titles, lastOnes, onNearEnd],
  )
}

function NearEnd({ onReached }: { onReached: () => void }) {
  useEffect(onReached, [onReached])
  return null
}
