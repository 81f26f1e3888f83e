import type { Connection } from './connection.ts'
import type { CategoryKind } from './records.ts'
import { categories, type CategoryRow } from './schema.ts'
import type { Rows } from './table.ts'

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

  setHidden(ids: readonly number[], isHidden: boolean) {
    this.#db.run('UPDATE categories SET is_hidden = ? WHERE id IN (SELECT value FROM json_each(?))', [isHidden, ids])
  }
}
