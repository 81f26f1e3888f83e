/**
 * Each write puts the provider's new list in the place of the playlist's old one, keeps what the user did with it, and
 * answers how many rows are new.
 */
import { foldForSearch } from '../../../core/text/fold.ts'
import { xtreamStreamIdOrDerived } from '../../../database/channel_streams.ts'
import type { CategoryKind, Playlist } from '../../../database/records.ts'
import { replaceRows } from '../../../database/replace_rows.ts'
import {
  categories,
  channels,
  episodes,
  movies,
  series,
  type NewCategory,
  type NewChannel,
  type NewEpisode,
  type NewMovie,
  type NewSeries,
} from '../../../database/schema.ts'
import type { DatabaseTransaction } from '../../../platform/node/local_database.ts'

/** Ids of categories by the provider's ids. */
export type CategoryIds = ReadonlyMap<string | null, number>

export type ImportedCategory = Pick<NewCategory, 'providerCategoryId' | 'name'>
type Imported<Row> = Omit<Row, 'playlistId' | 'sortOrder' | 'nameFolded'>

/**
 * Writes the categories of one kind, and then, with their ids, what belongs to them: a category is only deleted once its
 * rows have moved on.
 */
export function replaceCategories(
  db: DatabaseTransaction,
  playlistId: number,
  kind: CategoryKind,
  list: readonly ImportedCategory[],
  writeRows: (ids: CategoryIds) => Promise<void>,
): Promise<number> {
  return replaceRows(
    db.connection,
    {
      table: categories,
      scope: { playlistId, kind },
      idColumn: 'providerCategoryId',
      marks: ['isHidden'],
      async beforeDeletes(gone) {
        const goneIds = new Set(gone)
        const staying = [...db.categories.selectCategories(playlistId, kind)].filter(({ id }) => !goneIds.has(id))
        await writeRows(new Map(staying.map(({ id, providerCategoryId }) => [providerCategoryId, id])))
      },
    },
    list.map((category, sortOrder) => ({ ...category, playlistId, kind, sortOrder })),
  )
}

export function replaceChannels(
  db: DatabaseTransaction,
  { id: playlistId, kind }: Pick<Playlist, 'id' | 'kind'>,
  list: readonly Imported<NewChannel>[],
): Promise<number> {
  return replaceRows(
    db.connection,
    {
      table: channels,
      scope: { playlistId },
      idColumn: 'providerStreamId',
      ownStream: (row) => (kind === 'xtream' ? (xtreamStreamIdOrDerived(row) ?? '') : row.streamUrl),
      marks: ['isFavorite', 'isHidden', 'customName', 'customNumber', 'customHeaders', 'lastWatchedAt'],
      keepsOrder: true,
    },
    list.map((row, sortOrder) => ({ ...row, playlistId, sortOrder, nameFolded: foldForSearch(row.name) })),
  )
}

export function replaceMovies(
  db: DatabaseTransaction,
  playlistId: number,
  list: readonly Imported<NewMovie>[],
): Promise<number> {
  return replaceRows(
    db.connection,
    {
      table: movies,
      scope: { playlistId },
      idColumn: 'providerStreamId',
      ownStream: ({ streamUrl }) => streamUrl,
      marks: ['isFavorite'],
    },
    list.map((row, sortOrder) => ({
      ...withoutDetails,
      ...row,
      playlistId,
      sortOrder,
      nameFolded: foldForSearch(row.title),
    })),
  )
}

/** What the provider tells only of a single film. Another film may stand behind the same number now. */
const withoutDetails = {
  coverBigUrl: null,
  runtimeMin: null,
  plot: null,
  genre: null,
  cast: null,
  director: null,
  youtubeTrailer: null,
  enrichedAt: null,
}

/** Episodes of series that come back stay. */
export function replaceSeries(
  db: DatabaseTransaction,
  playlistId: number,
  list: readonly Imported<NewSeries>[],
): Promise<number> {
  return replaceRows(
    db.connection,
    { table: series, scope: { playlistId }, idColumn: 'providerSeriesId', marks: ['isFavorite'] },
    list.map((row, sortOrder) => ({ ...row, playlistId, sortOrder, nameFolded: foldForSearch(row.name) })),
  )
}

export function replaceEpisodes(
  db: DatabaseTransaction,
  playlistId: number,
  list: readonly Omit<NewEpisode, 'playlistId'>[],
): Promise<number> {
  return replaceRows(
    db.connection,
    { table: episodes, scope: { playlistId }, idColumn: 'providerEpisodeId' },
    list.map((row) => ({ ...row, playlistId })),
  )
}
