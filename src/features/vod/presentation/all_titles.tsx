/*
 * Draws the rails that a section shows while no category is open. `AllTitles` settles the loading,
 * error and empty cases and leaves the rest to `Rails`, which turns the lists into rows, tells
 * `focus` the zones of those rows and draws them in a window. Category rails read their own
 * titles; one that fails reports its id upwards, its row drops out, and a timer reads the titles
 * again until they come. Rows, keys, neighbours and focus zones are matched by index, so they have
 * to come from the same list of rows.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { AppLogger } from '../../../core/log/logger.ts'
import { latestOf } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import type { Category } from '../../../database/records.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { isNarrowLayout } from '../../../core/device/layout.ts'
import { SectionHeader } from '../../../ui/controls/section_header.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { rowZones, type RowZoneConfig } from '../../../ui/lists/row_zones.ts'
import { useRowWindow, WindowedRows } from '../../../ui/lists/windowed_items.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { browseRules, type Shelf } from '../application/browse_section.ts'
import type { ContinueEntry } from '../application/continue_watching.ts'
import {
  allTitles,
  categoryTitles,
  openRail,
  railOf,
  showMoreTitles,
  type AllTitles as Everything,
} from '../application/title_lists.ts'
import { ContinueRail, entryKey } from '../shared/continue_rail.tsx'
import { titleKey, TitleRail } from '../shared/title_rail.tsx'
import type { BrowseFocus } from './browse_focus.ts'
import { NoTitlesPanel } from './browse_panels.tsx'
import { PostersSkeleton, RailsSkeleton } from './browse_skeletons.tsx'
import { useBrowseTexts } from './browse_texts.ts'

/**
 * The kinds are told apart by the field that is present, `entries`, `titles` or `category`, and
 * not by `key`. No kind may therefore gain a field that marks another.
 */
type Row =
  | { key: string; entries: readonly ContinueEntry[] }
  | { key: 'recent' | 'top'; titles: readonly ListedTitle[] }
  | { key: string; category: Category; count: number }

/** The name of a category's rail in `BrowseFocus`. */
export const rowOfCategory = (id: number) => `row.cat-${id}`

/** One rail for begun titles, one for new ones, one for the best, and one for each category. */
export function AllTitles(props: { shelf: Shelf; entries: readonly ContinueEntry[]; focus: BrowseFocus }) {
  const { shelf, focus } = props
  const all = useWatch(allTitles(shelf), latestOf)
  if (all.status === 'loading') return <RailsSkeleton />
  if (all.status === 'error') return <NoTitlesPanel shelf={shelf} focus={focus} error={all.error} />
  // The newest titles decide this alone: begun titles in `props` don't keep the rails on screen
  // when that list is empty.
  if (all.value.newest.length === 0) return <NoTitlesPanel shelf={shelf} focus={focus} />
  return <Rails {...props} all={all.value} />
}

function Rails({
  shelf,
  entries,
  focus,
  all,
}: {
  shelf: Shelf
  entries: readonly ContinueEntry[]
  focus: BrowseFocus
  all: Everything
}) {
  // Decides where the focus leaves the rails for the categories: towards the start on a wide
  // layout, upwards on a narrow one.
  const hasColumn = !useLayout(isNarrowLayout)
  const rails = useRowWindow()
  const [failed, fail] = useFailedRails(shelf)
  const rows = useMemo(
    () => rowsOf(entries, all).filter((row) => !('category' in row && failed.includes(row.category.id))),
    [entries, all, failed],
  )
  const keys = useMemo(() => rows.map(({ key }) => key), [rows])
  // With the rows recent, top, cat-5, cat-9 and cat-7, index 2 covers rows 0 to 4 and gives the
  // ids 5, 9 and 7. The arrays are kept until the rows change, because a new array would make
  // `CategoryRail` read its neighbours again.
  const near = useMemo(() => rows.map((_, index) => categoriesAround(rows, index)), [rows])
  // The ids follow the order of `keys`, so an index that `focus` passes back is also the index of
  // the row in the window. This call also lets an awaited row get the focus, after `startAt` has
  // brought it into the window.
  useLayoutEffect(() => {
    focus.showContent({
      ids: keys.map((key) => focus.zone(`row.${key}`)),
      reveal: (index) => rails.reveal(index),
      startAt: (index) => rails.startAt(index),
    })
  }, [focus, rails, keys])
  const drawRow = useCallback(
    (row: Row, index: number) => {
      const zone = rowZones({
        name: focus.zone('row'),
        rowKeys: keys,
        reveal: (at) => rails.reveal(at),
        neighbours: hasColumn ? { start: focus.zone('categories') } : { above: focus.zone('categories') },
      })(index)
      const place = { shelf, focus, zone }
      if ('entries' in row) {
        const { entries: begun } = row
        const { section } = shelf
        return (
          <ContinueRail
            {...zone}
            {...focus.titleZone('row.continue', begun, entryKey)}
            section={section}
            entries={begun}
          />
        )
      }
      if ('titles' in row) return <MixedRail {...place} row={row} />
      // `near` has one entry for each row, so the lookup by the same index can't come out
      // undefined.
      return (
        <CategoryRail
          {...place}
          category={row.category}
          count={row.count}
          near={near[index]!}
          onFailed={() => fail(row.category.id)}
        />
      )
    },
    [shelf, focus, rails, near, keys, hasColumn, fail],
  )
  return (
    <WindowedRows window={rails} items={rows} itemKeys={keys} gap={32} reuses>
      {drawRow}
    </WindowedRows>
  )
}

const readAgainMs = 2000

/**
 * Returns the ids of categories whose titles can't be read, and a function to add one. Their rails are left out until
 * the titles can be read again.
 */
function useFailedRails(shelf: Shelf) {
  const c = useContainer()
  const [failed, setFailed] = useState<readonly number[]>([])
  // Each round drops the ids whose titles have arrived, starts a new read for those in error, and
  // leaves those still loading alone. The outcome of a read is seen in a later round. A change of
  // `failed` starts the timer afresh, and an empty list runs no timer.
  useEffect(() => {
    if (failed.length === 0) return
    const timer = setInterval(() => {
      for (const id of failed) {
        const titles = categoryTitles(railOf(shelf, id))
        const { status } = c.read(titles)
        if (status === 'data') setFailed((old) => old.filter((one) => one !== id))
        if (status !== 'error') continue
        c.invalidate(titles)
        c.read(titles)
      }
    }, readAgainMs)
    return () => clearInterval(timer)
  }, [c, shelf, failed])
  // Adds to the latest list rather than to the one of this render, so that two rails failing
  // together are both kept. The function stays the same between renders, which `drawRow` depends
  // on.
  const fail = useCallback((id: number) => setFailed((old) => [...old, id]), [])
  return [failed, fail] as const
}

/**
 * The order here is the order on screen. The key `cat-7` becomes the zone name `row.cat-7`, which
 * has to match `rowOfCategory(7)`: otherwise the focus couldn't find the row where the user was.
 */
function rowsOf(entries: readonly ContinueEntry[], { newest, topRated, categories }: Everything): Row[] {
  return [
    ...(entries.length > 0 ? [{ key: 'continue', entries }] : []),
    { key: 'recent', titles: newest },
    ...(topRated.length > 0 ? [{ key: 'top' as const, titles: topRated }] : []),
    ...categories.map((one) => ({ ...one, key: `cat-${one.category.id}` })),
  ] as Row[]
}

/** The categories of a rail, and of the two above and below it. */
const categoriesAround = (rows: readonly Row[], index: number) =>
  rows.slice(Math.max(0, index - 2), index + 3).flatMap((row) => ('category' in row ? row.category.id : []))

interface Place {
  shelf: Shelf
  focus: BrowseFocus
  zone: RowZoneConfig
}

/**
 * Its titles come with the row, so it has no loading state, and without `onNearEnd` the list
 * doesn't grow.
 */
function MixedRail({ shelf, focus, zone, row }: Place & { row: Extract<Row, { titles: unknown }> }) {
  const text = useBrowseTexts(shelf.section)
  const [title, subtitle] = row.key === 'recent' ? [text.newest, text.newestHint] : [text.topRated, text.topRatedHint]
  return (
    <TitleRail
      {...zone}
      {...focus.titleZone(`row.${row.key}`, row.titles, titleKey)}
      section={shelf.section}
      title={title}
      subtitle={subtitle}
      titles={row.titles}
    />
  )
}

function CategoryRail({
  shelf,
  focus,
  zone,
  category,
  count,
  near,
  onFailed,
}: Place & {
  category: Category
  count: number
  /** The categories of this rail and those around it. */
  near: readonly number[]
  onFailed: () => void
}) {
  const c = useContainer()
  const text = useBrowseTexts(shelf.section)
  const part = railOf(shelf, category.id)
  const titles = useWatch(categoryTitles(part), latestOf)
  useEffect(() => {
    if (titles.status !== 'error') return
    AppLogger.warn('VOD: category rail load failed', titles.error)
    onFailed()
    // `onFailed` is new in each render, but is called only once for a failure.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [titles])
  // Reads the titles of the rails around this one, so that each is drawn with its titles at once.
  useEffect(() => {
    for (const id of near) c.read(categoryTitles(railOf(shelf, id)))
  }, [c, shelf, near])
  const showMore = useCallback(() => {
    showMoreTitles(c, railOf(shelf, category.id))
  }, [c, shelf, category.id])
  const heading = { title: category.name, count: text.count(count) }
  const row = rowOfCategory(category.id)
  // Keeps the zone and the memory key of the rail in place, without items, until there are titles.
  // An error lands here too, until `onFailed` has taken the row out.
  if (titles.status !== 'data') {
    return (
      <>
        <SectionHeader {...heading} />
        <FocusZoneRegion {...zone} memoryKey={focus.memoryKey(row)} itemKeys={[]} status="loading">
          {() => <PostersSkeleton />}
        </FocusZoneRegion>
      </>
    )
  }
  // `openRail` notes the category, so that `closeRail` can lead back to the rails. The row `grid`
  // then gets the focus once the new content names a zone for it.
  const seeAll = () => {
    openRail(c, shelf, category.id)
    focus.await('grid')
  }
  return (
    <TitleRail
      {...zone}
      {...focus.titleZone(row, titles.value, titleKey)}
      {...heading}
      section={shelf.section}
      titles={titles.value}
      onNearEnd={showMore}
      onSeeAll={browseRules[shelf.section].hasSeeAll ? seeAll : undefined}
    />
  )
}
