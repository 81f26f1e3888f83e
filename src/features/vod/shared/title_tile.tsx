import { memo } from 'react'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { PosterTile } from '../../../ui/controls/poster_tile.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { parseChannelNameTags } from '../../../core/text/channel_name_tags.ts'
import { titleLocation, type BrowseSection } from '../application/browse_section.ts'
import { departFrom } from './poster_flight.ts'
import { formatRatingText } from './rating_text.ts'

/** A film or series in a rail or grid. A press opens its page. */
export const TitleTile = memo(
  ({
    section,
    title,
    node,
    replacesPage = false,
  }: {
    section: BrowseSection
    title: ListedTitle
    node: FocusNode
    /** The title's page replaces the present page, so that Back skips the present one. */
    replacesPage?: boolean
  }) => {
    const navigator = useNavigator()
    const { displayName, quality } = parseChannelNameTags(title.title)
    const open = () => {
      const location = titleLocation(section, title)
      if (replacesPage) return navigator.replace(location)
      if (section === 'movies') departFrom(node, title.id, navigator.location)
      navigator.open(location)
    }
    return (
      <PosterTile
        node={node}
        title={displayName}
        poster={title.posterUrl}
        year={title.year}
        rating={formatRatingText(title.rating)}
        quality={quality}
        addedAt={title.addedAt}
        onSelect={open}
      />
    )
  },
)
