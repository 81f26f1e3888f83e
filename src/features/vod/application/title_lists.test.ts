import { expect, test, vi } from 'vitest'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import { insertMovies } from '../../../database/fixture_rows.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { appDatabase } from '../../../platform/services.ts'
import { adultContentUnlocked } from '../../library/application/adult_content.ts'
import { browseCategories, openCategory } from './browse_categories.ts'
import type { Shelf } from './browse_section.ts'
import { titleDetails } from './title_details.ts'
import { allTitles, openCategoryPage, openPage, pageOf, showMoreTitles } from './title_lists.ts'

const shelf: Shelf = { section: 'movies', playlistId: 1 }

/** Fills a database with the given number of films in each category, and gives a container that reads it. */
async function withFilms(categories: Record<string, number>) {
  const runtime = await fixtureRuntime()
  const { database } = runtime
  const settings = await fixtureSettings()
  const now = new Date()
  await database.playlists.insertPlaylist({ name: 'TV', kind: 'xtream', userAgent: '', createdAt: now, updatedAt: now })
  await database.transaction(({ connection }) => {
    for (const [i, [name, count]] of Object.entries(categories).entries()) {
      connection.run(
        `INSERT INTO categories (id, playlist_id, provider_category_id, name, kind, is_hidden) VALUES (?, 1, ?, ?, 'vod', ?)`,
        [i + 1, name, name, name === 'Hidden'],
      )
      const film = { playlistId: 1, categoryId: i + 1, providerStreamId: '1', streamUrl: 'x', rating: '5' }
      const films = Array.from({ length: count }, (_, at) => ({ ...film, title: `${name} ${at}`, sortOrder: at }))
      insertMovies(connection, films)
    }
  })
  const start = () => new Container().override(appDatabase, () => database).override(settingsStore, () => settings)
  const c = start()
  return {
    c,
    database,
    settings,
    start,
    async [Symbol.asyncDispose]() {
      c.dispose()
      await runtime[Symbol.asyncDispose]()
    },
  }
}

test('hidden categories never show, adult ones only unlocked, and never among others', async () => {
  await using films = await withFilms({ Drama: 4, Hidden: 9, 'Adults 18+': 9, Short: 3 })
  const { c, settings } = films
  await settings.set('parental.lock_enabled_v1', true)
  const listed = () => valueOr(c.read(browseCategories(shelf)), []).map(({ name }) => name)
  const all = () => valueOr(c.read(allTitles(shelf)), null)
  await vi.waitUntil(() => all() && listed().length > 0)
  expect(listed()).toEqual(['Drama', 'Short'])
  c.set(adultContentUnlocked, true)
  expect(listed()).toEqual(['Drama', 'Adults 18+', 'Short'])

  // "Short" has too few films for a rail, but they are among the newest.
  expect(all()!.categories.map(({ category, count }) => [category.name, count])).toEqual([['Drama', 4]])
  const names = (titles: readonly { title: string }[]) => new Set(titles.map(({ title }) => title.split(' ')[0]))
  expect(names(all()!.newest)).toEqual(new Set(['Drama', 'Short']))
  expect(names(all()!.topRated)).toEqual(new Set(['Drama', 'Short']))

  // When the open category is locked, all titles show. Once it is unlocked, it is open again.
  openCategoryPage(c, shelf, 3)
  const open = () => valueOr(c.read(openCategory(shelf)), null)?.name
  expect(open()).toBe('Adults 18+')
  c.set(adultContentUnlocked, false)
  expect(open()).toBeUndefined()
  c.set(adultContentUnlocked, true)
  expect(open()).toBe('Adults 18+')
})

test('a film that is among the adults, too, leaves its genre at once when the lock is switched on, and no link opens it', async () => {
  await using films = await withFilms({ Drama: 2, 'Adults 18+': 1 })
  const { c, database, settings } = films
  const copy = { playlistId: 1, categoryId: 2, title: 'Drama 0', providerStreamId: '1', streamUrl: 'x', copyNumber: 1 }
  await database.transaction(({ connection }) => insertMovies(connection, [copy]))
  await database.playlists.updatePlaylist(1, { adultRegex: null })
  openCategoryPage(c, shelf, 1)
  const shown = () => valueOr(latestOf(c.read(openPage(shelf))), null)?.titles.map(({ title }) => title)
  const linked = titleDetails({ section: 'movies', id: 1, playlistId: 1, providerId: '1' })
  const stops = [openPage(shelf), linked].map((one) => c.listen<unknown>(one, () => {}))
  await vi.waitUntil(() => shown()?.length === 2 && valueOr(c.read(linked), null))
  // The new list never comes, so the film must have been taken out of the old one.
  const { listCategoryTitles } = database.movies
  const watching = vi.spyOn(listCategoryTitles, 'watch').mockReturnValue(() => {})
  await settings.set('parental.lock_enabled_v1', true)
  expect(shown()).toEqual(['Drama 1'])
  expect(watching).toHaveBeenCalled()
  watching.mockRestore()
  await vi.waitUntil(() => valueOr(c.read(linked), 'loading') === null)
  await settings.set('parental.lock_enabled_v1', false)
  await vi.waitUntil(() => shown()?.length === 2 && valueOr(c.read(linked), null))
  for (const stop of stops) stop()
})

test('a category grows by 60 titles, keeps them meanwhile, and is remembered for its playlist', async () => {
  await using films = await withFilms({ Drama: 130, News: 10 })
  const { c } = films
  const shown = () => {
    const page = c.read(openPage(shelf))
    return (page.status === 'data' ? page : page.last)?.value.titles.length
  }
  openCategoryPage(c, shelf, 1)
  const stop = c.listen(openPage(shelf), () => {})
  await vi.waitUntil(() => shown() === 60)
  for (const count of [120, 130, 130]) {
    const before = shown()!
    showMoreTitles(c, pageOf(shelf, 1))
    expect(shown()).toBeGreaterThanOrEqual(before)
    await vi.waitUntil(() => shown() === count)
  }
  // Choosing the open category again changes nothing.
  openCategoryPage(c, shelf, 1)
  expect(shown()).toBe(130)
  openCategoryPage(c, shelf, 2)
  await vi.waitUntil(() => shown() === 10)
  openCategoryPage(c, shelf, 1)
  await vi.waitUntil(() => shown() === 60)
  stop()
  await vi.waitUntil(() => films.settings.get('browse_last_category_v1:movies:1') === 1)
  // Another container reads the stored settings, as after a restart.
  const later = films.start()
  await vi.waitUntil(() => valueOr(later.read(openCategory(shelf)), null)?.name === 'Drama')
  later.dispose()
})
