import { expect, test } from 'vitest'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { episodeAfter, pickNextEpisode } from './series_episodes.ts'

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

test.each([
  ['an episode', [1, 1], [1, 4]],
  ['the last of a season', [1, 4], [3, 1]],
  ['one that the provider has taken away', [2, 9], [3, 1]],
  ['the very last', [3, 1], undefined],
])('after %s comes the right one', (_, [seasonNumber, episodeNumber], next) => {
  const episodes = [
    [1, 1],
    [1, 1],
    [1, 4],
    [3, 1],
  ].map(([season, number]) => ({ seasonNumber: season, episodeNumber: number }) as ListedEpisode)
  const found = episodeAfter(episodes, { seasonNumber: seasonNumber!, episodeNumber: episodeNumber! })
  expect(found ? [found.seasonNumber, found.episodeNumber] : undefined).toEqual(next)
})
