import { latestOf } from '../../../core/state/async.ts'
import { state, type Container } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import {
  activeLiveCategoryId,
  channelsOfCategory,
  visibleLiveCategories,
} from '../../library/application/channel_lists.ts'

/** What the user looks through while a channel plays; none stands for all. Only a pick makes it live TV's category. */
export const browsedCategoryId = state<number | null>('browsedCategoryId', null)

export const browsedChannels = channelsOfCategory('browsedChannels', browsedCategoryId)

/** Begins at the channel that plays, as long as the list may show it. */
export function browseCategoryOf(c: Container, playing: ListedChannel | null) {
  const categories = latestOf(c.read(visibleLiveCategories))
  const isListed = (categoryId: number | null) =>
    categoryId === null || categories.status !== 'data' || categories.value.some(({ id }) => id === categoryId)
  const isThere = playing !== null && isListed(playing.categoryId)
  c.set(browsedCategoryId, isThere ? playing.categoryId : c.read(activeLiveCategoryId))
}
