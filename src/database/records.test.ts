import { expect, test } from 'vitest'
import { adultCategoryIds, excludedCategoryIds, hiddenOrAdultCategoryIds } from './category_filters.ts'
import { categoryFromRow, playlistFromRow, type StoredPlaylist } from './records.ts'

test('unknown texts of older or damaged rows read as the usual kind', () => {
  const playlist = (kind: string, sortMode: string) => playlistFromRow({ kind, sortMode } as StoredPlaylist)
  expect(playlist('xtream', 'byCategory')).toEqual({ kind: 'xtream', sortMode: 'byCategory' })
  expect(playlist('m3u', 'bySize')).toEqual({ kind: 'm3u_url', sortMode: 'defaultOrder' })
  // Users paste longer addresses than that of the server.
  expect(playlistFromRow({ host: 'http://host:8080/c/?x' } as StoredPlaylist).host).toBe('http://host:8080')

  const category = { id: 1, playlistId: 1, providerCategoryId: '1', name: '', isHidden: false, sortOrder: 0 }
  expect(['vod', 'series', ''].map((kind) => categoryFromRow({ ...category, kind }).kind)).toEqual([
    'vod',
    'series',
    'live',
  ])
})

test('categories that lists leave out', () => {
  const categories = [
    { id: 1, name: 'News', isHidden: false },
    { id: 2, name: 'For Adults', isHidden: false },
    { id: 3, name: 'XXX adults', isHidden: false },
    { id: 4, name: '', isHidden: true },
    { id: 5, name: '', isHidden: false },
  ]
  const pattern = /adult|^$/gi
  expect([...adultCategoryIds(pattern, categories, true, false)], 'without a name').toEqual([2, 3, 4, 5])
  expect([...adultCategoryIds(pattern, categories, true, true)]).toEqual([])
  expect([...adultCategoryIds(pattern, categories, false, false)]).toEqual([])
  expect([...hiddenOrAdultCategoryIds(pattern, categories, true, false)]).toEqual([2, 3, 4, 5])
  expect([...hiddenOrAdultCategoryIds(pattern, categories, false, false)]).toEqual([4])
  expect([...excludedCategoryIds(pattern, categories)]).toEqual([2, 3, 4])
  expect([...excludedCategoryIds(pattern, categories, true)]).toEqual([2, 3, 4, 5])
})
