import { fromDatabase } from '../../../platform/services.ts'
import { data, mapData, valueOr, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, type Container, type Provider, type Ref } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { Category, ChannelSortMode } from '../../../database/records.ts'
import { categoriesByKind, effectivePlaylist, effectivePlaylistId, playlistList } from './playlist_state.ts'
import { lockedAdultCategoryIds, lockedCategoryIds, withoutCategories } from './category_exclusion.ts'
import { withNames } from './category_names.ts'
import { selectedLiveCategoryId } from './chosen_category.ts'
import { isEditing, showsHiddenCategories } from './edit_mode.ts'

/** How the selected playlist's channels are ordered. */
export const channelSortMode = provider(
  'channelSortMode',
  (ref): ChannelSortMode => ref.watch(effectivePlaylist)?.sortMode ?? 'defaultOrder',
)

/**
 * The selected playlist's channels, which follow every change in the database. They are kept, so that a covered page
 * keeps its place in the list.
 */
export const selectedPlaylistChannels = provider(
  'selectedPlaylistChannels',
  (ref: Ref<Async<ListedChannel[]>>): Async<ListedChannel[]> => {
    const playlist = ref.watch(effectivePlaylistId)
    if (playlist.status !== 'data') return withLast(playlist, ref.current())
    const { value: playlistId } = playlist
    if (playlistId === null) return data([])
    const showsHidden = ref.watch(isEditing)
    return fromDatabase(ref, ({ channels }) => (showsHidden ? channels.listChannels : channels.listVisibleChannels), [
      playlistId,
      ref.watch(channelSortMode),
    ])
  },
)

/** The selected playlist's live categories, hidden and locked ones too. */
const liveCategories = provider('liveCategories', (ref: Ref<Async<Category[]>>): Async<Category[]> => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  return playlist.value === null ? data([]) : ref.watch(categoriesByKind({ kind: 'live', playlistId: playlist.value }))
})

const liveCategoriesBut = (name: string, leftOutIds: (playlistId: number) => Provider<Async<ReadonlySet<number>>>) =>
  provider(name, (ref: Ref<Async<Category[]>>): Async<Category[]> => {
    const categories = ref.watch(liveCategories)
    if (categories.status !== 'data') return withLast(categories, ref.current())
    const playlistId = valueOr(ref.watch(effectivePlaylistId), null)
    if (playlistId === null) return categories
    const leftOut = ref.watch(leftOutIds(playlistId))
    if (leftOut.status !== 'data') return withLast(leftOut, ref.current())
    return data(
      withNames(
        ref,
        categories.value.filter(({ id }) => !leftOut.value.has(id)),
      ),
    )
  })

const unlockedLiveCategories = liveCategoriesBut('unlockedLiveCategories', (playlistId) =>
  lockedAdultCategoryIds({ kind: 'live', playlistId }),
)

/** The live categories that the user has hidden, and may show again. */
export const hiddenLiveCategories = provider('hiddenLiveCategories', (ref) =>
  mapData(ref.watch(unlockedLiveCategories), (categories) => categories.filter(({ isHidden }) => isHidden)),
)

/**
 * The categories that live TV leaves out: hidden and locked ones. While the user edits, he may show hidden ones again.
 */
const leftOutCategoryIds = keyed('leftOutCategoryIds', (ref, playlistId: number) => {
  const categoryIds = ref.watch(showsHiddenCategories) ? lockedAdultCategoryIds : lockedCategoryIds
  return ref.watch(categoryIds({ kind: 'live', playlistId }))
})

export const visibleLiveCategories = liveCategoriesBut('visibleLiveCategories', leftOutCategoryIds)

/**
 * The channels that the user may see: none of a hidden or locked category. Lists, zapping, channel numbers and the
 * guide all follow this one list. It loads until the categories are known, or locked channels would show briefly.
 */
export const visibleLiveChannels = provider(
  'visibleLiveChannels',
  (ref: Ref<Async<ListedChannel[]>>): Async<ListedChannel[]> => {
    const playlist = ref.watch(effectivePlaylistId)
    if (playlist.status !== 'data') return withLast(playlist, ref.current())
    if (playlist.value === null) return data([])
    const excluded = ref.watch(leftOutCategoryIds(playlist.value))
    if (excluded.status !== 'data') return withLast(excluded, ref.current())
    const channels = ref.watch(selectedPlaylistChannels)
    // The last value in `channels` may be another playlist's list, which these categories can't filter.
    if (channels.status !== 'data') return withLast(channels, ref.current())
    const visible = withoutCategories(channels.value, excluded.value)
    return visible === channels.value ? channels : data(visible)
  },
)

/** The chosen category, as long as the user may see it, or null for all channels. */
export const activeLiveCategoryId = provider('activeLiveCategoryId', (ref): number | null => {
  const chosen = ref.watch(selectedLiveCategoryId)
  const categories = ref.watch(visibleLiveCategories)
  return categories.status !== 'data' || categories.value.some(({ id }) => id === chosen) ? chosen : null
})

/** The visible channels by category, grouped once so that a change of category shows at once. */
const channelsByCategory = provider(
  'channelsByCategory',
  (ref: Ref<Async<ChannelsByCategory>>): Async<ChannelsByCategory> => {
    const channels = ref.watch(visibleLiveChannels)
    if (channels.status !== 'data') return withLast(channels, ref.current())
    return data(Map.groupBy(channels.value, ({ categoryId }) => categoryId))
  },
)
type ChannelsByCategory = ReadonlyMap<number | null, ListedChannel[]>

/** The visible channels of the category in `chosen`, or all of them if that is null. */
export const channelsOfCategory = (name: string, chosen: Provider<number | null>) =>
  provider(name, (ref: Ref<Async<ListedChannel[]>>): Async<ListedChannel[]> => {
    const category = ref.watch(chosen)
    if (category === null) return ref.watch(visibleLiveChannels)
    const channels = ref.watch(channelsByCategory)
    if (channels.status !== 'data') return withLast(channels, ref.current())
    return data(channels.value.get(category) ?? [])
  })

/** Channels of the category chosen in live TV. */
export const categoryChannels = channelsOfCategory('categoryChannels', activeLiveCategoryId)

/** Reads the lists of live TV again after a failure, whichever of them has failed. */
export function readLiveListsAgain(c: Container) {
  const playlistId = valueOr(c.read(effectivePlaylistId), null)
  c.invalidate(playlistList)
  c.invalidate(selectedPlaylistChannels)
  if (playlistId !== null) c.invalidate(categoriesByKind({ kind: 'live', playlistId }))
}
