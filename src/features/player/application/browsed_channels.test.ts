import { expect, test } from 'vitest'
import { untilData } from '../../../core/state/until_data.ts'
import { activeLiveCategoryId, visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { fixturePlayer } from '../../playback/application/fixture_player.ts'
import { browseCategoryOf, browsedCategoryId } from './browsed_channels.ts'

test.each([
  { playing: 'that channel’s own', categoryId: 2, begins: 2 },
  { playing: 'it has none, so all channels show', categoryId: null, begins: null },
  { playing: 'that is gone, so live TV’s shows', categoryId: 9, begins: 1 },
])('the list beside the picture opens at the playing channel’s category: $playing', async ({ categoryId, begins }) => {
  await using tv = await fixturePlayer()
  await tv.db.transaction(({ connection }) =>
    connection.exec(`INSERT INTO categories (id, playlist_id, provider_category_id, name, kind)
      VALUES (1, 1, '1', 'Quiz', 'live'), (2, 1, '2', 'News', 'live')`),
  )
  tv.c.listen(visibleLiveCategories, () => {})
  await untilData(tv.c, visibleLiveCategories, new AbortController().signal)
  selectLiveCategory(tv.c, 1)
  expect(tv.c.read(activeLiveCategoryId)).toBe(1)
  browseCategoryOf(tv.c, { ...tv.sources.news.channel, categoryId })
  expect(tv.c.read(browsedCategoryId)).toBe(begins)
})
