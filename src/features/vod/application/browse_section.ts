import type { CategoryKind } from '../../../database/records.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { movieDetailLocation, seriesDetailLocation } from '../../locations.ts'

/** Films and series are browsed alike; `browseRules` holds what differs. */
export type BrowseSection = 'movies' | 'series'

/** The films or the series of one playlist. */
export interface Shelf {
  readonly section: BrowseSection
  readonly playlistId: number
}

export const browseRules = {
  movies: { word: 'vod', categoryKind: 'vod', topRated: 5, railStep: 30, hasSeeAll: true, offersRefresh: true },
  series: {
    word: 'series',
    categoryKind: 'series',
    topRated: 18,
    railStep: 18,
    hasSeeAll: false,
    offersRefresh: false,
  },
} satisfies Record<
  BrowseSection,
  {
    /** The first word in the ids of the section's focus zones. */
    word: string
    categoryKind: CategoryKind
    topRated: number
    /** How many titles a category's rail begins with, and then grows by. */
    railStep: number
    /** A category's rail has a button that leads to all its titles. */
    hasSeeAll: boolean
    /** An empty or failed section has a button that refreshes it. */
    offersRefresh: boolean
  }
>

/** The address of a film's or a series' page. */
export function titleLocation(section: BrowseSection, { id, playlistId, providerId }: Identity): string {
  return section === 'movies'
    ? movieDetailLocation({ movieId: id, playlistId, providerStreamId: providerId })
    : seriesDetailLocation({ seriesId: id, playlistId, providerSeriesId: providerId })
}
type Identity = Pick<ListedTitle, 'id' | 'playlistId' | 'providerId'>
