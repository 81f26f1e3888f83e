import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { isNewTitle } from '../../../ui/controls/poster_tile.tsx'
import { parseChannelNameTags } from '../../../core/text/channel_name_tags.ts'
import type { BrowseSection } from '../application/browse_section.ts'
import { formatRatingText } from './rating_text.ts'

/** What the large picture at the top of a section shows of a film or series. */
export interface FeaturedItem {
  readonly id: string
  readonly title: string
  readonly backdrop: string | null
  /** False when the poster stands in for the backdrop. */
  readonly hasRealBackdrop: boolean
  readonly quality: string | null
  readonly isNew: boolean
  /** Year, length and genre, as far as known. */
  readonly meta: readonly string[]
  readonly rating: string | null
  readonly description: string | null
}

export function featuredItem(section: BrowseSection, title: ListedTitle, language: Language): FeaturedItem {
  const isMovie = section === 'movies'
  const name = parseChannelNameTags(title.title)
  const year = title.year ?? (isMovie ? name.year : null)
  const facts = [
    year && String(year),
    title.runtimeMin && texts(language).minutes(title.runtimeMin),
    title.genre?.split(/[,،]/, 1)[0]!.trim(),
  ]
  return {
    id: `${section}:${title.id}`,
    title: name.displayName,
    backdrop: backdropOf(title),
    hasRealBackdrop: Boolean(title.coverBigUrl),
    quality: isMovie ? name.quality : null,
    // A series is never marked as new, since its date may be that of a new episode.
    isNew: isMovie && isNewTitle(title.addedAt),
    meta: facts.flatMap((fact) => fact || []),
    rating: formatRatingText(title.rating),
    description: title.plot,
  }
}

export const backdropOf = ({ coverBigUrl, posterUrl }: ListedTitle) => coverBigUrl || posterUrl || null

const texts = defineTexts({
  minutes: {
    en: (minutes: number) => `${minutes} min`,
    fr: (minutes) => `${minutes} min`,
    es: (minutes) => `${minutes} min`,
    ar: (minutes) => `${minutes} د`,
  },
})
