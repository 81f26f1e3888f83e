import { expect, test } from 'vitest'
import type { ListedEpisode } from '../../../database/series_dao.ts'
import { episodeAfter, pickNextEpisode } from './series_episodes.ts'

test.each([
  ['nothing was begun', [0, 0, 0], 1],
  ['the second was left in the middle', [0, 50, 0], 2],
  ['the second was watched up to the credits', [0, 95, 0], 3],
  ['a later one was watched, too', [50, 96, 0], 3],
  ['the last was watched', [0, 0, 96], 3],
])('%s: the main button plays the right episode', (_, percents, id) => {
  const episodes = percents.map((positionMs, i) => {
    return { id: i + 1, seasonNumber: 1, episodeNumber: i + 1, positionMs, durationMs: 100 } as ListedEpisode
  })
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
  const current = { id: 0, title: '', seasonNumber: seasonNumber!, episodeNumber: episodeNumber! }
  const found = episodeAfter(episodes, current)
  expect(found ? [found.seasonNumber, found.episodeNumber] : undefined).toEqual(next)
})

test.each([
  ['by their titles, in any order', ['Pilot [EN]', 'Pilot [FR]'], ['The Chase [FR]', 'The Chase [EN]'], [1, 0]],
  ['by their order', ['One', 'Un'], ['Two', 'Deux'], [0, 1]],
  ['where one is missing', ['One 4K', 'One HD'], ['Two HD'], [0, 0]],
])('each episode comes several times, and the next one is of the same kind: %s', (_, first, second, next) => {
  const episodes = [first, second].flatMap((titles, i) =>
    titles.map((title, at) => {
      return { id: i * 10 + at, title, seasonNumber: 1, episodeNumber: i + 1, positionMs: 0, durationMs: 100 }
    }),
  ) as ListedEpisode[]
  const titles = first.map((_, at) => {
    const seen = episodes.with(at, { ...episodes[at]!, positionMs: 99 })
    return [pickNextEpisode(seen)?.title, episodeAfter(seen, seen[at]!)?.title]
  })
  expect(titles).toEqual(next.map((at) => [second[at], second[at]]))
})
