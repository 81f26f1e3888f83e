/*
 * Puts together the main part of a section: an offline notice, the large picture, and content that
 * follows the state of `openPage`. An error or loading shows a replacement, while data leads
 * either to the titles of one category or to all rails. Titles in progress are read here, so that
 * both views get them from one place.
 */
import { isNarrowLandscape, isNarrowLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { networkHealth } from '../../../platform/services.ts'
import type { Shelf } from '../application/browse_section.ts'
import { continueWatching, type ContinueEntry } from '../application/continue_watching.ts'
import { refreshTitles } from '../application/refresh_titles.ts'
import { openPage } from '../application/title_lists.ts'
import { AllTitles } from './all_titles.tsx'
import styles from './browse_content.module.css'
import type { BrowseFocus } from './browse_focus.ts'
import { NoTitlesPanel } from './browse_panels.tsx'
import { RailsSkeleton } from './browse_skeletons.tsx'
import { useBrowseTexts } from './browse_texts.ts'
import { CategoryTitles } from './category_titles.tsx'
import { FeaturedHero } from './featured_hero.tsx'
import { PullToRefresh } from './pull_to_refresh.tsx'

/** What a section shows beside its categories: the large picture, and the titles below it. */
export function BrowseContent({ shelf, focus }: { shelf: Shelf; focus: BrowseFocus }) {
  const c = useContainer()
  const isNarrow = useLayout(isNarrowLayout)
  const isLow = useLayout(isNarrowLandscape)
  const page = useWatch(openPage(shelf), latestOf)
  // Null both while all categories are shown and while the page has no value yet.
  const category = valueOr(page, null)?.category ?? null
  const inProgress = valueOr(useWatch(continueWatching(shelf), latestOf), noEntries)
  // A narrow landscape screen leaves out the begun titles once a category is open; the rails still
  // show them.
  const entries = isLow && category ? noEntries : inProgress
  const bottomInset = useShellBottomInset()
  // The `key` on `PullToRefresh` builds it and its content anew when another category opens, so no
  // state from the previous one carries over.
  return (
    <>
      <OfflineBanner section={shelf.section} />
      {!isNarrow && <FeaturedHero shelf={shelf} isLow={category !== null} />}
      <PullToRefresh key={category?.id ?? 'all'} onRefresh={() => refreshTitles(c, shelf)}>
        {page.status === 'error' && <NoTitlesPanel shelf={shelf} focus={focus} error={page.error} />}
        {page.status === 'loading' && <RailsSkeleton />}
        {page.status === 'data' && (
          <div className={styles.content} style={{ paddingBlock: `${isNarrow ? 8 : 32}px ${bottomInset + 48}px` }}>
            {page.value.category ? (
              <CategoryTitles
                {...page.value}
                category={page.value.category}
                shelf={shelf}
                entries={entries}
                focus={focus}
              />
            ) : (
              <AllTitles shelf={shelf} entries={entries} focus={focus} />
            )}
          </div>
        )}
      </PullToRefresh>
    </>
  )
}

/**
 * One shared array, so that the memoised rows in `AllTitles` aren't computed again in each render
 * without entries.
 */
const noEntries: readonly ContinueEntry[] = []

function OfflineBanner({ section }: Pick<Shelf, 'section'>) {
  const text = useBrowseTexts(section)
  const isOffline = useWatch(networkHealth) === 'offline'
  // The status element stays in the page while online, because screen readers announce changes
  // inside a live region more reliably than a region that appears together with its text.
  return (
    <div role="status">
      {isOffline && (
        <div className={styles.offline}>
          <Icon name="offline" size={20} />
          {text.offline}
        </div>
      )}
    </div>
  )
}
