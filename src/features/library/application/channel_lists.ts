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

/** The playlist's channels, live: a change by anyone shows by itself. Kept, so that a hidden page keeps its place. */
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

/** Hidden by the user, who may show them again. */
export const hiddenLiveCategories = provider('hiddenLiveCategories', (ref) =>
  mapData(ref.watch(unlockedLiveCategories), (categories) => categories.filter(({ isHidden }) => isHidden)),
)

/** Hidden and locked ones; while the user edits, hidden ones may show again. */
const leftOutCategoryIds = keyed('leftOutCategoryIds', (ref, playlistId: number) => {
  const categoryIds = ref.watch(showsHiddenCategories) ? lockedAdultCategoryIds : lockedCategoryIds
  return ref.watch(categoryIds({ kind: 'live', playlistId }))
})

export const visibleLiveCategories = liveCategoriesBut('visibleLiveCategories', leftOutCategoryIds)

/**
 * What the user may see: no channel of a hidden or locked category. Lists, zapping, channel numbers and the guide all
 * follow this one list. Until the categories are known there is none, or locked channels would show for a moment.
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
    // What another playlist's last channels may show, its own categories have told.
    if (channels.status !== 'data') return withLast(channels, ref.current())
    const visible = withoutCategories(channels.value, excluded.value)
    return visible === channels.value ? channels : data(visible)
  },
)

/** The chosen category, as long as the user may see it; none for all channels. */
export const activeLiveCategoryId = provider('activeLiveCategoryId', (ref): number | null => {
  const chosen = ref.watch(selectedLiveCategoryId)
  const categories = ref.watch(visibleLiveCategories)
  return categories.status !== 'data' || categories.value.some(({ id }) => id === chosen) ? chosen : null
})

/** Taken apart once, so that another category is there at once. */
const channelsByCategory = provider(
  'channelsByCategory',
  (ref: Ref<Async<ChannelsByCategory>>): Async<ChannelsByCategory> => {
    const channels = ref.watch(visibleLiveChannels)
    if (channels.status !== 'data') return withLast(channels, ref.current())
    return data(Map.groupBy(channels.value, ({ categoryId }) => categoryId))
  },
)
type ChannelsByCategory = ReadonlyMap<number | null, ListedChannel[]>

/** The visible channels of the category that `chosen` tells; none stands for all. */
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

/** After a failure, whichever of them has failed. */
export function readLiveListsAgain(c: Container) {
  const playlistId = valueOr(c.read(effectivePlaylistId), null)
  c.invalidate(playlistList)
  c.invalidate(selectedPlaylistChannels)
  if (playlistId !== null) c.invalidate(categoriesByKind({ kind: 'live', playlistId }))
}
