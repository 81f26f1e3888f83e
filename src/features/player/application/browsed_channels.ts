import { latestOf } from '../../../core/state/async.ts'
import { state, type Container } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import {
  activeLiveCategoryId,
  channelsOfCategory,
  visibleLiveCategories,
} from '../../library/application/channel_lists.ts'

/**
 * The category of the list beside the picture, or null for all. When the user picks a channel there, live TV switches
 * to the same category.
 */
export const browsedCategoryId = state<number | null>('browsedCategoryId', null)

export const browsedChannels = channelsOfCategory('browsedChannels', browsedCategoryId)

/**
 * Chooses the category for the list beside the picture: the playing channel's, or live TV's if that is hidden or gone.
 */
export function browseCategoryOf(c: Container, playing: ListedChannel | null) {
  const categories = latestOf(c.read(visibleLiveCategories))
  const isListed = (categoryId: number | null) =>
    categoryId === null || categories.status !== 'data' || categories.value.some(({ id }) => id === categoryId)
  const isThere = playing !== null && isListed(playing.categoryId)
  c.set(browsedCategoryId, isThere ? playing.categoryId : c.read(activeLiveCategoryId))
}
