/*
 * Lays out a title's page from its stored details and the buttons that the caller passes in. The
 * focus zones form a vertical chain: back, actions, the plot's button and the caller's content.
 * The last two exist only at times, so the neighbours are worked out in each render from `hasMore`
 * and `hasBelow`. The plot reports whether it is long, which is kept here because it decides how
 * the actions above and the content below are linked. Empty details leave out their whole block.
 */
import { useRef, useState, type ReactNode } from 'react'
import { isNarrowPortrait } from '../../../core/device/layout.ts'
import { defineLabels, defineTexts } from '../../../core/translations/languages.ts'
import type { TitleDetails } from '../../../database/title_dao.ts'
import { AccentPillButton, CircleIconButton, FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { PosterPlaceholder } from '../../../ui/controls/poster_tile.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { NetworkImage } from '../../../ui/images/network_image.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { parseChannelNameTags } from '../../../core/text/channel_name_tags.ts'
import type { BrowseSection } from '../application/browse_section.ts'
import { usePosterFlight } from '../shared/poster_flight.ts'
import { formatRatingText } from '../shared/rating_text.ts'
import { CastRow, splitCast } from './cast_row.tsx'
import { ExpandablePlot } from './expandable_plot.tsx'
import { useFavoriteToggle } from './favorite_toggle.ts'
import styles from './title_page.module.css'

/**
 * The id serves as focus key and, for the secondary actions, as React key. It must therefore be
 * unique on a page and differ from `favorite`, which the frame uses itself.
 */
export interface TitleAction {
  readonly id: string
  readonly icon: IconName
  readonly label: string
  readonly onSelect: () => void
}

/** Ids of a title page's focus zones, from top to bottom. */
export const titleZones = { back: 'title.back', actions: 'title.actions', plot: 'title.plot', below: 'title.below' }

/** The part that the pages of films and of series share: the poster, the details and the buttons. */
export function TitleFrame({
  section,
  title,
  play,
  actions = [],
  facts = [],
  hasBelow,
  children,
}: {
  /**
   * Selects the favourites to change and the label of the way back, and is part of each focus
   * memory key.
   */
  section: BrowseSection
  title: TitleDetails
  /**
   * Without it, the favourite button comes first in the row.
   */
  play?: TitleAction
  actions?: readonly TitleAction[]
  /** What stands beside the year, such as the length. */
  facts?: readonly string[]
  /** True if `children` draws the focus zone `titleZones.below`. */
  hasBelow: boolean
  /** Draws the content below the frame. `above` is the id of the frame's lowest focus zone. */
  children: (above: string) => ReactNode
}) {
  const language = useLanguage()
  const text = texts(language)
  const navigator = useNavigator()
  const side = useLayout(contentSidePadding)
  const isUpright = useLayout(isNarrowPortrait)
  const scroller = useRef<HTMLDivElement>(null)
  // False until the plot has been measured, so the button for more text and its focus zone appear
  // only after that.
  const [isPlotLong, setPlotLong] = useState(false)
  const [isFavorite, toggleFavorite] = useFavoriteToggle(section, title)
  // Separates quality and year from the stored title, so that the heading and the button labels
  // can use the plain name.
  const { displayName, quality, year } = parseChannelNameTags(title.title)
  // Used by the two upper zones. Focusing a button would bring only that button into view, while
  // this shows the heading and the poster again, too.
  const toTop = () => scroller.current?.scrollTo({ top: 0, behavior: 'instant' })
  // Films and series can share an id, so `subKey` keeps their remembered focus apart.
  const memoryKey = (part: string) => ({ scope: 'title', section: part, ownerId: title.id, subKey: section })
  // The stored year wins over the one found in the title. Empty facts are dropped: a year of 2019
  // with the facts "2 h 5 min" and "" gives 2019 and "2 h 5 min".
  const allFacts = [title.year ?? year, ...facts].flatMap((fact) => (fact ? String(fact) : []))
  const rating = formatRatingText(title.rating)
  // Genres may be separated by Latin or Arabic commas, slashes or bars. "Action, Drama / " becomes
  // Action and Drama, since the empty rest turns into an empty array, which `flatMap` removes.
  const genres = title.genre?.split(/[,،/|]/).flatMap((genre) => genre.trim() || [])
  // A plot of nothing but spaces becomes an empty string and counts as missing.
  const plot = title.plot?.trim()
  const director = title.director?.trim()
  const cast = splitCast(title.cast)
  // Undefined ends the chain, so that no zone points to one that isn't drawn.
  const below = hasBelow ? titleZones.below : undefined
  // Must match the condition under which the plot's button is drawn. The plot itself is tested as
  // well, because `isPlotLong` keeps its last value when the plot disappears.
  const hasMore = Boolean(plot) && isPlotLong
  // In the actions zone, `itemKeys` must name the buttons in the order they are drawn: main
  // button, favourite, then the others. With a long plot the way down is actions, plot, below;
  // otherwise it goes from the actions straight to below. `children` gets the lower end of that
  // chain, so that the way up leads back to the same zone.
  return (
    <div ref={scroller} className={styles.scroller} style={{ paddingBlockEnd: 48 }}>
      <FocusZoneRegion
        zoneId={titleZones.back}
        memoryKey={memoryKey('back')}
        itemKeys={backKeys}
        neighbours={{ below: titleZones.actions }}
        reveal={toTop}
        className={styles.back}
        style={{ insetInlineStart: side }}
      >
        {(zone) => (
          <CircleIconButton
            node={zone.nodeFor('back')}
            icon="back"
            isIconMirrored
            label={wayBack(language)[section]}
            onSelect={() => navigator.back()}
          />
        )}
      </FocusZoneRegion>
      <div className={styles.stage} data-upright={isUpright || undefined} style={{ paddingInline: side }}>
        <div className={styles.texts}>
          <h1 className={styles.title} dir="auto">
            {displayName}
          </h1>
          {genres && genres.length > 0 && (
            <div className={styles.genres} dir="auto">
              {genres.join('  ·  ')}
            </div>
          )}
          <FocusZoneRegion
            zoneId={titleZones.actions}
            memoryKey={memoryKey('actions')}
            itemKeys={[...(play ? [play.id] : []), 'favorite', ...actions.map(({ id }) => id)]}
            axis="horizontal"
            policy="selectedFirst"
            preferredKey={play?.id}
            neighbours={{ above: titleZones.back, below: hasMore ? titleZones.plot : below }}
            reveal={toTop}
            autofocus
            className={styles.actions}
          >
            {(zone) => (
              <>
                {play && (
                  <AccentPillButton
                    node={zone.nodeFor(play.id)}
                    icon={play.icon}
                    label={play.label}
                    onSelect={play.onSelect}
                  />
                )}
                <CircleIconButton
                  node={zone.nodeFor('favorite')}
                  icon={isFavorite ? 'favoritesFilled' : 'favorites'}
                  label={isFavorite ? text.removeFavorite(displayName) : text.addFavorite(displayName)}
                  onSelect={toggleFavorite}
                />
                {actions.map(({ id, ...action }) => (
                  <FocusSurfaceButton key={id} {...action} node={zone.nodeFor(id)} />
                ))}
              </>
            )}
          </FocusZoneRegion>
          {(allFacts.length > 0 || rating || quality) && (
            <div className={styles.facts}>
              {allFacts.length > 0 && <span>{allFacts.join('  ·  ')}</span>}
              {rating && (
                <span role="img" aria-label={text.rated(rating)} className={styles.rating}>
                  <Icon name="rating" size={16} />
                  {rating}
                </span>
              )}
              {quality && <span className={styles.quality}>{quality}</span>}
            </div>
          )}
          {director && (
            <div className={styles.director}>
              <b>{text.director}</b> <bdi>{director}</bdi>
            </div>
          )}
          {plot && (
            <ExpandablePlot
              plot={plot}
              isLong={isPlotLong}
              onMeasured={setPlotLong}
              zoneId={titleZones.plot}
              memoryKey={memoryKey('plot')}
              neighbours={{ above: titleZones.actions, below }}
            />
          )}
        </div>
        <Poster
          movieId={section === 'movies' ? title.id : null}
          address={title.posterUrl || title.coverBigUrl}
          title={displayName}
        />
      </div>
      {cast.length > 0 && <CastRow title={text.cast} names={cast} />}
      {children(hasMore ? titleZones.plot : titleZones.actions)}
    </div>
  )
}

/**
 * Only films pass an id to the flight. The hook is still called for series, with null, since hooks
 * can't be skipped. Without an address, the placeholder has the title to show.
 */
function Poster({ movieId, address, title }: { movieId: number | null; address: string | null; title: string }) {
  return (
    <div ref={usePosterFlight(movieId)} className={styles.poster}>
      <NetworkImage address={address} kind="art" placeholder={<PosterPlaceholder title={title} />} />
    </div>
  )
}

/**
 * Declared once, so that the zone gets the same array in each render.
 */
const backKeys = ['back']

/**
 * Looked up by section, so the keys must be the same as the values of `BrowseSection`.
 */
const wayBack = defineLabels({
  movies: { en: 'Back to movies', fr: 'Retour aux films', es: 'Volver a películas', ar: 'العودة إلى الأفلام' },
  series: { en: 'Back to series', fr: 'Retour aux séries', es: 'Volver a series', ar: 'العودة إلى المسلسلات' },
})

const texts = defineTexts({
  director: { en: 'Director', fr: 'Réalisateur', es: 'Director', ar: 'المخرج' },
  cast: { en: 'Cast', fr: 'Distribution', es: 'Reparto', ar: 'طاقم التمثيل' },
  rated: {
    // Replaces the star and the bare number for screen readers, which would otherwise not tell
    // what the number means.
    en: (rating: string) => `Rated ${rating}`,
    fr: (rating) => `Note ${rating}`,
    es: (rating) => `Valoración ${rating}`,
    ar: (rating) => `التقييم ${rating}`,
  },
  addFavorite: {
    // The button shows only an icon, so this label carries its meaning, including which title it
    // is about.
    en: (title: string) => `Add ${title} to favorites`,
    fr: (title) => `Ajouter ${title} aux favoris`,
    es: (title) => `Añadir ${title} a favoritos`,
    ar: (title) => `إضافة ${title} إلى المفضلة`,
  },
  removeFavorite: {
    // Shown while the title is a favourite: the label names what pressing will do, whereas the
    // filled icon shows the present state.
    en: (title: string) => `Remove ${title} from favorites`,
    fr: (title) => `Retirer ${title} des favoris`,
    es: (title) => `Quitar ${title} de favoritos`,
    ar: (title) => `إزالة ${title} من المفضلة`,
  },
})
