import { AppLogger } from '../../../core/log/logger.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { allData, data, mapData, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, type Container, type Ref } from '../../../core/state/container.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import type { ListedTitle, TitleDetails } from '../../../database/title_dao.ts'
import { appDatabase, fromDatabase } from '../../../platform/services.ts'
import { maskOf } from '../../library/application/category_exclusion.ts'
import { playlistList } from '../../library/application/playlist_state.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { browseRules, type BrowseSection } from './browse_section.ts'
import { unsuitableIds } from './title_lists.ts'

/** The film or series that the address of its page names. */
export interface TitleRef {
  readonly section: BrowseSection
  readonly id: number
  readonly playlistId: number | null
  readonly providerId: string | null
}

const storedTitle = keyed('storedTitle', (ref, { section, id, playlistId, providerId }: TitleRef) =>
  fromDatabase<[number, number | null, string | null], TitleDetails | null>(ref, (db) => db[section].findDetails, [
    id,
    playlistId,
    providerId,
  ]),
)

/** All that is stored of a title. Null when it is gone, hidden or locked, so that an old link can't show it either. */
export const titleDetails = keyed(
  'titleDetails',
  (ref: Ref<Async<TitleDetails | null>>, wanted: TitleRef): Async<TitleDetails | null> => {
    const stored = ref.watch(storedTitle(wanted))
    if (stored.status !== 'data') return withLast(stored, ref.current())
    const title = stored.value
    if (!title) return data(null)
    const kind = browseRules[wanted.section].categoryKind
    const rules = allData([ref.watch(playlistList), ref.watch(maskOf({ kind, id: title.id }))])
    if (rules.status !== 'data') return withLast(rules, ref.current())
    return mapData(rules, ([playlists, mask]) =>
      mask === null && playlists.some(({ id }) => id === title.playlistId) ? title : null,
    )
  },
)

/** Reads a title again after a failure. */
export const readTitleAgain = (c: Container, wanted: TitleRef) => c.invalidate(storedTitle(wanted))

/**
 * Asks the provider for a title's missing details while its page watches this. A refresh deletes a film's details,
 * which makes `isKnown` false, and so the provider is asked again.
 */
export const titleEnrichment = keyed(
  'titleEnrichment',
  (
    ref: Ref<Async<{ hasEpisodes: boolean }>>,
    { section, id }: { section: BrowseSection; id: number; isKnown: boolean },
  ) =>
    fromPromise(ref, async () => {
      try {
        await ref.read(playlistWork).enrichTitle(section, id)
        const stored = section === 'series' ? await ref.read(appDatabase).episodes.listSeriesEpisodes(id) : []
        return { hasEpisodes: stored.length > 0 }
      } catch (error) {
        AppLogger.warn(`VOD: no details for ${section} ${id}`, error)
        throw error
      }
    }),
  { keepMs: 0 },
)

/** The position where the user left the film. Null when it was never begun, or watched to its end. */
export const moviePosition = keyed('moviePosition', (ref, { playlistId, id }: { playlistId: number; id: number }) =>
  fromDatabase(ref, (db) => db.watchProgress.findPosition, [playlistId, 'movie', id]),
)

const mostAlike = 12

/**
 * The best films of the category, or of the playlist if the category has too few. They stay the same while the page is
 * open.
 */
export const moreLikeThis = keyed(
  'moreLikeThis',
  (
    ref: Ref<Async<ListedTitle[]>>,
    { playlistId, categoryId, providerId }: Pick<ListedTitle, 'playlistId' | 'categoryId' | 'providerId'>,
  ): Async<ListedTitle[]> => {
    const unsuitable = ref.watch(unsuitableIds({ section: 'movies', playlistId }))
    if (unsuitable.status !== 'data') return withLast(unsuitable, ref.current())
    const { movies } = ref.read(appDatabase)
    const isLockOn = ref.read(adultLockSetting)
    const pick = (best: Iterable<ListedTitle>, others: Iterable<ListedTitle>) =>
      // Films are told apart by the provider's ids, since a film has a row in each of its categories.
      [...new Map([...best, ...others].map((movie) => [movie.providerId, movie])).values()]
        .filter((movie) => movie.providerId !== providerId)
        .slice(0, mostAlike)
    return fromPromise(ref, async () => {
      if (categoryId !== null && !unsuitable.value.has(categoryId)) {
        const alike = pick(
          await movies.listTopRatedInCategory(playlistId, categoryId, isLockOn, mostAlike + 1),
          await movies.listCategoryTitles(playlistId, categoryId, isLockOn, 2 * mostAlike + 1),
        )
        if (alike.length > 3) return alike
      }
      const excluded = [...unsuitable.value]
      return pick(
        await movies.listTopRatedTitles(playlistId, excluded, mostAlike + 1),
        await movies.listTitlesWithArt(playlistId, excluded, 2 * mostAlike + 1),
      )
    })
  },
)
