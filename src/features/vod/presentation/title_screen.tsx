import { useLayoutEffect, useState } from 'react'
import { latestOf } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { sectionAccents } from '../../../ui/backdrop/section_accents.ts'
import { SectionAmbientBackdrop } from '../../../ui/backdrop/section_ambient_backdrop.tsx'
import { VodStatusPanel } from '../../../ui/controls/status_panel.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useFailureMessage } from '../../../ui/message_context.ts'
import { useBackHandler, useNavigator } from '../../../ui/navigation/page.ts'
import { isLockedAway, type CatalogueEntry } from '../../library/application/category_exclusion.ts'
import { browseRules } from '../application/browse_section.ts'
import { readTitleAgain, titleDetails, titleEnrichment, type TitleRef } from '../application/title_details.ts'
import { useBrowseTexts } from './browse_texts.ts'
import { MoviePage } from './movie_page.tsx'
import { SeriesPage } from './series_page.tsx'
import styles from './title_page.module.css'
import { TitleSkeleton } from './title_skeleton.tsx'

/** The page of a film or a series. */
export function TitleScreen({ title: wanted }: { title: TitleRef }) {
  const c = useContainer()
  const navigator = useNavigator()
  const { section } = wanted
  const text = texts[section](useLanguage())
  const browseText = useBrowseTexts(section)
  const found = useWatch(titleDetails(wanted), latestOf)
  const title = found.status === 'data' ? found.value : null
  const reason = useFailureMessage(found.status === 'error' && found.error)
  const { categoryKind: kind } = browseRules[section]
  useGoHomeWhenLocked(title && { kind, id: title.id })
  useBackHandler(() => {
    if (navigator.canPop) return false
    navigator.go(section === 'movies' ? '/vod' : '/series')
    return true
  })
  return (
    <div className={styles.page}>
      <SectionAmbientBackdrop accent={sectionAccents[section]} art={title?.posterUrl} />
      {found.status === 'loading' && <TitleSkeleton />}
      {found.status !== 'loading' && !title && (
        <div className={styles.status}>
          {found.status === 'error' ? (
            <VodStatusPanel
              icon="warning"
              title={browseText.failed}
              message={reason}
              action={{ label: browseText.tryAgain, autofocus: true, onSelect: () => readTitleAgain(c, wanted) }}
            />
          ) : (
            <VodStatusPanel
              icon={section === 'movies' ? 'noMovies' : 'noSeries'}
              title={text.notFound}
              message={text.notFoundHint}
              action={{ label: text.back, autofocus: true, onSelect: () => navigator.back() }}
            />
          )}
        </div>
      )}
      {title && <Enrichment section={section} id={title.id} isKnown={title.enrichedAt !== null} />}
      {title && section === 'movies' && <MoviePage key={title.id} movie={title} />}
      {title && section === 'series' && <SeriesPage key={title.id} series={title} />}
    </div>
  )
}

/**
 * Leads to the hub when the title of the open page gets locked. A page that is opened later says that nothing was
 * found.
 */
function useGoHomeWhenLocked(entry: CatalogueEntry | null) {
  const navigator = useNavigator()
  const [shown, setShown] = useState(entry)
  if (entry && entry.id !== shown?.id) setShown(entry)
  const isLocked = useWatch(isLockedAway(shown))
  useLayoutEffect(() => {
    if (isLocked) navigator.go('/home')
  }, [navigator, isLocked])
}

/** Fetches the title's missing details while the page is open. The page gets them from the database. */
function Enrichment(title: Parameters<typeof titleEnrichment>[0]) {
  useWatch(titleEnrichment(title))
  return null
}

const common = {
  notFoundHint: {
    en: 'It may have been removed from your provider.',
    fr: 'Il a peut-être été retiré par ton fournisseur.',
    es: 'Puede que tu proveedor lo haya eliminado.',
    ar: 'ربما تمت إزالته من قِبل المزوّد.',
  },
}

const texts = {
  movies: defineTexts({
    ...common,
    notFound: {
      en: 'Movie not found',
      fr: 'Film introuvable',
      es: 'Película no encontrada',
      ar: 'الفيلم غير موجود',
    },
  }),
  series: defineTexts({
    ...common,
    notFound: {
      en: 'Series not found',
      fr: 'Série introuvable',
      es: 'Serie no encontrada',
      ar: 'المسلسل غير موجود',
    },
    notFoundHint: {
      ...common.notFoundHint,
      fr: 'Elle a peut-être été retirée par ton fournisseur.',
      es: 'Puede que tu proveedor la haya eliminado.',
    },
  }),
}
