import { expect, test } from 'vitest'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { pickNextEpisode } from './series_episodes.ts'

test.each([
  ['nothing was begun', [0, 0, 0], 1],
  ['the second was left in the middle', [0, 50, 0], 2],
  ['it was watched up to the credits', [0, 95, 0], 3],
  ['a later one was watched, too', [50, 96, 0], 3],
  ['the last was watched', [0, 0, 96], 3],
])('%s: the main button plays the right episode', (_, percents, id) => {
  const episodes = percents.map((positionMs, i) => ({ id: i + 1, positionMs, durationMs: 100 }) as ListedEpisode)
  expect(pickNextEpisode(episodes)?.id).toBe(id)
})
