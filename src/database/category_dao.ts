import type { Connection } from './connection.ts'
import type { CategoryKind } from './records.ts'
import { categories, type CategoryRow } from './schema.ts'
import type { Rows } from './table.ts'

export interface CataloguePlace {
  readonly playlistId: number
  /** Null for an entry that the provider has put in no category. */
  readonly category: { readonly name: string; readonly isHidden: boolean } | null
  /** True for a film or series that has a copy in an adult category. */
  readonly isAmongAdults: boolean
}

export class CategoryDao {
  readonly #db: Connection

  constructor(db: Connection) {
    this.#db = db
  }

  selectCategories(playlistId: number, kind: CategoryKind): Rows<CategoryRow> {
    return this.#db.select(
      categories.columns,
      'FROM categories WHERE playlist_id = ? AND kind = ? ORDER BY sort_order, id',
      [playlistId, kind],
    )
  }

  /** The highest id that a category of any playlist has, or 0. */
  findNewestId(): number {
    return this.#db.values('SELECT coalesce(max(id), 0) FROM categories')[0]![0] as number
  }

  /** Finds the playlist and category of a channel, film or series, or null once its row is gone. */
  findPlace(kind: CategoryKind, id: number): CataloguePlace | null {
    const isAmongAdults = kind === 'live' ? '0' : 'r.is_among_adults'
    const [found] = this.#db.values(
      `SELECT r.playlist_id, c.name, c.is_hidden, ${isAmongAdults} FROM ${contentTables[kind]} r LEFT JOIN categories c ON c.id = r.category_id
       WHERE r.id = ?`,
      [id],
    ) as [number, string | null, number | null, number][]
    if (!found) return null
    const [playlistId, name, isHidden, among] = found
    const category = name === null ? null : { name, isHidden: isHidden === 1 }
    return { playlistId, category, isAmongAdults: among === 1 }
  }

  /** Finds a film by the provider's id, or a series by the provider's id for one of its episodes. */
  findContentId(kind: CategoryKind, playlistId: number, providerId: string): number | null {
    const table = contentTables[kind]
    const [found] = this.#db.values(
      kind === 'series'
        ? `SELECT s.id FROM episodes e JOIN series s ON s.id = e.series_id
           WHERE s.playlist_id = ? AND e.provider_episode_id = ? LIMIT 1`
        : `SELECT id FROM ${table} WHERE playlist_id = ? AND provider_stream_id = ? LIMIT 1`,
      [playlistId, providerId],
    ) as [number][]
    return found?.[0] ?? null
  }

  setHidden(ids: readonly number[], isHidden: boolean) {
    this.#db.run('UPDATE categories SET is_hidden = ? WHERE id IN (SELECT value FROM json_each(?))', [isHidden, ids])
  }

  /** Returns the ids of the channels, films or series in each of these categories that is hidden. */
  listHiddenContents(kind: CategoryKind, ids: readonly number[]): number[][] {
    const contents = this.#db.values(
      `SELECT c.id, r.id FROM categories c JOIN ${contentTables[kind]} r ON r.category_id = c.id
       WHERE c.is_hidden = 1 AND c.id IN (SELECT value FROM json_each(?))`,
      [ids],
    ) as [number, number][]
    return [...Map.groupBy(contents, ([id]) => id).values()].map((rows) => rows.map(([, id]) => id))
  }

  /**
   * Hides a new category if it has taken the place of a hidden one. `contents` are the ids of the rows that the hidden
   * one had: most of those that still exist must be in the new category, and make up most of it. A category is new if
   * its id is above `newestId`.
   */
  hideSuccessor(kind: CategoryKind, contents: readonly number[], newestId: number) {
    const places = `SELECT category_id, count(*) FROM ${contentTables[kind]}`
    const moved = this.#db.values(
      `${places} WHERE id IN (SELECT value FROM json_each(?)) GROUP BY category_id ORDER BY count(*) DESC`,
      [contents],
    ) as [number | null, number][]
    const [successor, count] = moved[0] ?? [null, 0]
    if (successor === null || successor <= newestId) return
    const [[, total]] = this.#db.values(`${places} WHERE category_id = ?`, [successor]) as [[number, number]]
    const left = moved.reduce((sum, [, some]) => sum + some, 0)
    if (count * 2 > Math.max(left, total)) this.setHidden([successor], true)
  }
}

const contentTables = { live: 'channels', vod: 'movies', series: 'series' } as const
