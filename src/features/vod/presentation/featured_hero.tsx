/*
 * Draws the hero of a shelf: a backdrop picture, the texts of one title and, for titles without a
 * wide picture, the whole poster. The shelf's featured title is the candidate, and the title at
 * rest in `titleAtRest` replaces it once it has changed since the candidate appeared. The chosen
 * title becomes a `FeaturedItem`, which the backdrop hands to the art and caption callbacks. Art
 * and poster measure the same picture separately, so that both come to the same decision about its
 * shape.
 */
import { useLayoutEffect, useState } from 'react'
import { cachedImageAddress } from '../../../core/network/images.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { BlurredCover } from '../../../ui/backdrop/blurred_cover.tsx'
import { FeaturedBackdrop } from '../../../ui/home_art/featured_backdrop.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { NetworkImage } from '../../../ui/images/network_image.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { Shelf } from '../application/browse_section.ts'
import { featuredTitle } from '../application/title_lists.ts'
import { backdropOf, featuredItem, type FeaturedItem } from '../shared/featured_item.ts'
import { heroHeight, lowHeroHeight } from '../shared/rail_sizes.ts'
import { titleAtRest } from './browse_focus.ts'
import styles from './featured_hero.module.css'

/** The large picture above the titles. It begins with a well-rated title, and then shows the one that has the focus. */
export function FeaturedHero({ shelf, isLow }: { shelf: Shelf; isLow: boolean }) {
  const language = useLanguage()
  const height = useLayout(isLow ? lowHeroHeight : heroHeight)
  const candidate = useWatch(featuredTitle(shelf))
  const atRest = useWatch(titleAtRest(shelf.section))
  // When another category opens, its own featured title is shown until the focus moves.
  const [begun, setBegun] = useState({ candidateId: candidate?.id, atRest })
  // Setting state while rendering makes React render again at once, before anything is painted. It
  // remembers the title at rest at the moment the candidate changed, so that this one can be told
  // from a later one.
  if (begun.candidateId !== candidate?.id) setBegun({ candidateId: candidate?.id, atRest })
  // Null means that there is nothing to feature, and the hero takes no room. An undefined
  // candidate passes on and gives a backdrop of full height with `featured` null. The hooks stand
  // above this return, since they must run in each render.
  if (candidate === null) return null
  // Compared by identity: the object noted in `begun` is a leftover of the time before this
  // candidate and is ignored. Example: A is at rest when candidate X arrives, so X shows; when B
  // comes to rest, B shows.
  const title = atRest && atRest !== begun.atRest ? atRest.title : candidate
  const next = atRest?.next && backdropOf(atRest.next)
  return (
    <FeaturedBackdrop
      featured={title ? featuredItem(shelf.section, title, language) : null}
      upcoming={next ? [next] : []}
      height={height}
      art={(item) => <FeaturedArt item={item} />}
      caption={(item) => (
        <div className={styles.caption}>
          <FeaturedTextBlock item={item} />
          <FeaturedPoster item={item} />
        </div>
      )}
    />
  )
}

/** The background of the large picture. A poster is blurred, since this wide area would show only a strip of it. */
function FeaturedArt({ item: { backdrop, hasRealBackdrop } }: { item: FeaturedItem }) {
  // Without a real backdrop the picture is expected to be a poster, and this guess holds until the
  // picture has been measured.
  const isPoster = useIsUpright(backdrop, !hasRealBackdrop)
  return backdrop && isPoster ? <BlurredCover address={backdrop} /> : <NetworkImage address={backdrop} kind="art" />
}

/** The whole poster beside the texts, if the title has no wide picture. */
function FeaturedPoster({ item: { backdrop, hasRealBackdrop } }: { item: FeaturedItem }) {
  const isPoster = useIsUpright(backdrop, !hasRealBackdrop)
  // A wide picture already fills the background, so it isn't repeated beside the texts.
  if (!backdrop || !isPoster) return null
  return (
    <div className={styles.poster} aria-hidden>
      <NetworkImage address={backdrop} kind="art" />
    </div>
  )
}

/** Tells whether a picture is higher than wide, since many providers send the poster as backdrop, too. */
function useIsUpright(address: string | null, expected: boolean) {
  // The expectation counts only as the first value. After that, only a measured picture changes
  // the answer, so a picture that fails to load leaves it as it was.
  const [isUpright, setUpright] = useState(expected)
  useLayoutEffect(() => {
    if (!address) return
    const image = new Image()
    const look = () => setUpright(image.naturalHeight > image.naturalWidth)
    image.src = cachedImageAddress(address, 'art')
    // A picture that is already loaded is measured here, before the browser paints, so that the
    // layout doesn't jump from one shape to the other. A failed picture is `complete` as well, but
    // has a width of 0.
    if (image.complete && image.naturalWidth > 0) look()
    else image.onload = look
    // Without its handler, a picture that loads late can't overwrite the answer for a newer
    // address.
    return () => {
      image.onload = null
    }
  }, [address])
  return isUpright
}

function FeaturedTextBlock({ item }: { item: FeaturedItem }) {
  const text = texts(useLanguage())
  const { quality, isNew, meta, rating } = item
  // The rating is drawn after the first fact. With the facts 2021 and Drama and a rating of 7.8,
  // the row reads 2021, 7.8, Drama. The facts after the first serve as React keys, so they must
  // differ from one another.
  const [first, ...others] = meta
  return (
    <section className={styles.texts} aria-label={text.featured(item.title)}>
      {(quality || isNew) && (
        <div className={styles.chips}>
          {quality && <span>{quality}</span>}
          {isNew && <span>{text.new}</span>}
        </div>
      )}
      <h1 className={styles.title} dir="auto">
        {item.title}
      </h1>
      {(meta.length > 0 || rating) && (
        <div className={styles.meta}>
          {first && <span>{first}</span>}
          {rating && (
            <span>
              <Icon name="rating" size={16} className={styles.star} />
              {rating}
            </span>
          )}
          {others.map((fact) => (
            <span key={fact}>{fact}</span>
          ))}
        </div>
      )}
      {item.description && (
        <p className={styles.description} dir="auto">
          {item.description}
        </p>
      )}
    </section>
  )
}

const texts = defineTexts({
  featured: {
    // Read out as the name of the whole section, while the heading inside shows the bare title.
    en: (title: string) => `Featured: ${title}`,
    fr: (title) => `À la une : ${title}`,
    es: (title) => `Destacado: ${title}`,
    ar: (title) => `مميّز: ${title}`,
  },
})
