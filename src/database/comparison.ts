import { inGroups, listNumbers } from './bulk_work.ts'
import type { Connection } from './connection.ts'
import { Naming } from './entry_names.ts'
import {
  couldBeAmong,
  Neighbours,
  pairByName,
  pairRenamed,
  StreamNumbers,
  type Candidate,
  type Pair,
  type Traits,
} from './recognition.ts'
import { ReturningMarks } from './returning_marks.ts'
import { listSetAside, noteRenumbering, type SetAsideRow } from './set_aside.ts'
import type { AnyReplacement, Row } from './replacement.ts'
import { bindable, toSqlite } from './table.ts'

/** Rows of which the same columns change. The last of a row's values is its id. */
interface Update {
  keys: string[]
  rows: unknown[][]
}

/** What has to be written so that a table agrees with a new list. */
export class Comparison {
  /** Places in the list of entries. */
  inserts: readonly number[] = []
  /** Ids. */
  deletes: readonly number[] = []
  /** By their columns. */
  readonly updates = new Map<string, Update>()
  /** Rows that were set aside, by their ids, and the ids of those that stand for them now: mostly the same. */
  readonly back = new Map<number, number>()
  readonly replacement: AnyReplacement
  readonly #db: Connection
  readonly #entries: readonly unknown[]
  /** The columns that the list doesn't change, and the others. */
  readonly #kept: ReadonlySet<string>
  readonly #told: readonly string[]
  readonly #names: string[] = []
  readonly #guideIds: Traits['guideId'][] = []
  /** The old row of each entry; 0 where there is none. */
  readonly #oldIds: Float64Array
  #missing: readonly SetAsideRow[] = []
  #order: Map<number, number> | null = null
  /** What a new row has that the list doesn't tell. */
  readonly #additions = new Map<number, Row>()

  constructor(db: Connection, replacement: AnyReplacement, entries: readonly unknown[]) {
    this.#db = db
    this.replacement = replacement
    this.#entries = entries
    this.#oldIds = new Float64Array(entries.length)
    const { table, marks = [], keepsOrder } = replacement
    this.#kept = new Set(['id', ...marks, ...(keepsOrder ? ['sortOrder'] : [])])
    this.#told = Object.keys(table.columns).filter((key) => !this.#kept.has(key))
  }

  readonly newRow = (place: number): Row => ({
    ...this.#rowAt(place),
    ...this.replacement.scope,
    ...this.#additions.get(place),
  })

  async run() {
    const { table, scope, keepsOrder } = this.replacement
    this.inserts = Array.from(this.#entries, (_, place) => place)
    const conditions = Object.keys(scope).map((key) => `"${table.columns[key]!.name}" = ?`)
    const old = `FROM ${table.name} WHERE ${conditions.join(' AND ')} ORDER BY id`
    this.deletes = listNumbers(this.#db, ['id'], old, Object.values(scope))[0]!
    this.#missing = listSetAside(this.#db, table, scope)
    if (this.deletes.length + this.#missing.length === 0) return
    const keyOf = ({ name, stream, guideId }: Traits) => `${stream} ${guideId}\n${name}`
    const isOpen = () => this.inserts.length > 0 && this.deletes.length > 0
    await this.#pairSame((traits) => `${traits.categoryId} ${keyOf(traits)}`)
    if (isOpen()) await this.#pairSame(keyOf)
    if (isOpen()) await this.#pairOthers()
    if (this.#missing.length > 0) await this.#returnMarks(await this.#findMissing())
    if (keepsOrder) await this.#placeVariants()
  }

  /** Finds the entries of which nothing has changed that makes such a key. */
  async #pairSame(keyOf: (traits: Traits) => string) {
    // Entries with the same key form a chain; its first one waits for the next old row.
    const waiting = new Map<string, number>()
    const nextInChain = new Int32Array(this.#entries.length)
    for (const place of this.inserts.toReversed()) {
      const traits = this.replacement.traitsOf(this.#rowAt(place))
      this.#names[place] = traits.name
      this.#guideIds[place] = traits.guideId
      const key = keyOf(traits)
      nextInChain[place] = waiting.get(key) ?? -1
      waiting.set(key, place)
    }
    const left: number[] = []
    await this.#eachRow(this.deletes, (old, id) => {
      const key = keyOf(this.replacement.traitsOf(old))
      const place = waiting.get(key) ?? -1
      if (place < 0) {
        left.push(id)
        return
      }
      waiting.set(key, nextInChain[place]!)
      this.#oldIds[place] = id
      this.#noteChanges(old, this.#rowAt(place))
    })
    this.#leaveOpen(left)
  }

  async #pairOthers() {
    const olds: Candidate[] = []
    const addOld = (row: Row, at: number) => void olds.push({ at, ...this.replacement.traitsOf(row) })
    await this.#eachRow(this.deletes, addOld)
    // Where one of several with the same name has changed, the others may have changed places.
    const names = new Set([...olds.map(({ name }) => name), ...this.inserts.map((place) => this.#names[place])])
    const sure: number[] = []
    const unsure = new Set<number>()
    for (let place = 0; place < this.#oldIds.length; place++) {
      if (this.#oldIds[place] === 0) continue
      if (names.has(this.#names[place]!)) {
        unsure.add(this.#oldIds[place]!)
        this.#oldIds[place] = 0
      } else sure.push(place)
    }
    for (const update of unsure.size > 0 ? this.updates.values() : []) {
      update.rows = update.rows.filter((row) => !unsure.has(row.at(-1) as number))
    }
    await this.#eachRow([...unsure], addOld)
    this.#leaveOpen([])

    const entries = this.inserts.map((place) => this.#candidateAt(place))
    const list = {
      naming: new Naming(this.#names, olds, entries),
      neighbours: new Neighbours(this.#oldIds, Infinity, this.#findOrder),
      numbers: new StreamNumbers(sure),
    }
    const pairs = [
      ...(await pairByName('whole', olds, entries, list)),
      ...(await pairByName('cut', olds, entries, list)),
      ...pairRenamed(olds, entries, list),
    ]
    const places = new Map(pairs.map(([old, entry]) => [old.at, entry.at]))
    for (const [id, place] of places) this.#oldIds[place] = id
    await this.#eachRow([...places.keys()], (old, id) => this.#noteChanges(old, this.#rowAt(places.get(id)!)))
    this.#leaveOpen(olds.map(({ at }) => at).filter((id) => !places.has(id)))
    if (list.numbers.haveMoved) noteRenumbering(this.#db, this.replacement.table, this.#missing)
  }

  /** Finds what was set aside among new rows, and among those that came while it couldn't be known again. */
  async #findMissing(): Promise<ReadonlyMap<number, Row[]>> {
    const olds = this.#missing.map(({ row, hadNamesakes }): Candidate => ({
      at: row['id'] as number,
      hadNamesakes,
      ...this.replacement.traitsOf(row),
    }))
    const names = new Set(olds.map(({ name }) => name))
    const places = this.#oldIds.keys().filter((place) => this.#oldIds[place] === 0 || names.has(this.#names[place]!))
    const entries = Array.from(places, (place) => this.#candidateAt(place))
    const naming = new Naming(this.#names, olds, entries)
    // Rows that went together are looked for together: their streams have had the same fate.
    const cohorts = Map.groupBy(olds.keys(), (i) => {
      const { since, newestId } = this.#missing[i]!
      return `${since.getTime()} ${newestId}`
    })
    const groups = cohorts.values().map((indexes) => {
      const { newestId, isRenumbered } = this.#missing[indexes[0]!]!
      const neighbours = new Neighbours(this.#oldIds, newestId, this.#findOrder)
      const list = { naming, neighbours, numbers: new StreamNumbers([], !isRenumbered) }
      return { newestId, list, olds: indexes.map((i) => olds[i]!) }
    })
    const found: Pair[] = []
    const add = (pairs: readonly Pair[]) => {
      for (const [old, entry] of pairs) this.#oldIds[entry.at] ||= old.at
      found.push(...pairs)
    }
    const allGroups = [...groups]
    for (const form of ['whole', 'cut'] as const) {
      // Few of the entries can be meant.
      const possible = couldBeAmong(form, olds, entries, naming)
      for (const { newestId, list, olds: gone } of allGroups) {
        const open = possible.filter(({ at }) => this.#oldIds[at] === 0 || this.#oldIds[at]! > newestId)
        add(await pairByName(form, gone, open, list))
        if (form === 'cut') add(pairRenamed(gone, open, list))
      }
    }
    const rows = new Map(this.#missing.map(({ row }) => [row['id'], row]))
    const byPlace = Map.groupBy(found, ([, entry]) => entry.at)
    return new Map(byPlace.entries().map(([place, pairs]) => [place, pairs.map(([old]) => rows.get(old.at)!)]))
  }

  /** By the places of the entries; what went last comes first. */
  async #returnMarks(returns: ReadonlyMap<number, Row[]>) {
    const marks = new ReturningMarks(this.#db, this.replacement, this.deletes)
    const successors = new Map<number, Row[]>()
    for (const [place, olds] of returns) {
      const id = this.#oldIds[place]!
      for (const old of olds) this.back.set(old['id'] as number, id)
      if (olds[0]!['id'] === id) {
        const told = this.#rowAt(place)
        const rest = Object.entries(olds[0]!).filter(([key]) => this.#kept.has(key) || told[key] === undefined)
        this.#additions.set(place, { ...Object.fromEntries(rest), ...marks.merge({}, olds) })
      } else successors.set(id, olds)
    }
    await this.#eachRow([...successors.keys()], (row, id) => {
      const olds = successors.get(id)!
      this.#noteChanges(row, { sortOrder: olds[0]!['sortOrder'], ...marks.merge(row, olds) }, [...this.#kept])
    })
  }

  /** Further variants of a known channel stand beside it in the user's order. */
  async #placeVariants() {
    const places = this.inserts.filter((place) => this.#guideIds[place] && !this.#additions.has(place))
    const wanted = new Set(places.map((place) => this.#guideIds[place]))
    const known = new Map<number, unknown>()
    for (let place = 0; place < this.#oldIds.length && wanted.size > 0; place++) {
      const guideId = this.#guideIds[place]
      if (this.#oldIds[place]! > 0 && wanted.has(guideId)) known.set(this.#oldIds[place]!, guideId)
    }
    const sortOrders = new Map<unknown, unknown>()
    await this.#eachRow([...known.keys()], ({ sortOrder }, id) => void sortOrders.set(known.get(id), sortOrder))
    for (const place of places) {
      const sortOrder = sortOrders.get(this.#guideIds[place])
      if (sortOrder !== undefined) this.#additions.set(place, { sortOrder })
    }
  }

  #noteChanges(old: Row, row: Row, columns: readonly string[] = this.#told) {
    const keys: string[] = []
    const values: unknown[] = []
    for (const key of columns) {
      const value = row[key]
      if (value === undefined) continue
      const { kind } = this.replacement.table.columns[key]!
      const stored = toSqlite(bindable(kind, value))
      if (stored === toSqlite(bindable(kind, old[key]))) continue
      keys.push(key)
      values.push(stored)
    }
    if (keys.length === 0) return
    values.push(old['id'])
    const signature = keys.join()
    const alike = this.updates.get(signature)
    if (alike) alike.rows.push(values)
    else this.updates.set(signature, { keys, rows: [values] })
  }

  #leaveOpen(ids: readonly number[]) {
    const open: number[] = []
    for (let place = 0; place < this.#oldIds.length; place++) if (this.#oldIds[place] === 0) open.push(place)
    this.inserts = open
    this.deletes = ids
  }

  /** Where the old rows stood, by their ids. */
  readonly #findOrder = (): ReadonlyMap<number, number> => {
    if (this.#order) return this.#order
    const { table, scope } = this.replacement
    const columns = ['id', 'sortOrder' in table.columns ? 'sort_order' : '0']
    const listed = `FROM ${table.name} WHERE playlist_id = ?`
    const [ids, places] = listNumbers(this.#db, columns, listed, [scope.playlistId]) as [number[], number[]]
    for (const { row } of this.#missing) {
      ids.push(row['id'] as number)
      places.push((row['sortOrder'] as number | undefined) ?? 0)
    }
    // Several may share a place. Both numbers find room in one.
    this.#order = new Map(ids.map((id, i) => [id, places[i]! * 2 ** 32 + id]))
    return this.#order
  }

  async #eachRow(ids: readonly number[], work: (row: Row, id: number) => void) {
    const { name, columns } = this.replacement.table
    const some = `FROM ${name} WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id`
    await inGroups(
      ids.toSorted((a, b) => a - b),
      (group) => {
        for (const row of this.#db.select(columns, some, [group]) as Iterable<Row>) work(row, row['id'] as number)
      },
    )
  }

  #rowAt(place: number): Row {
    return this.replacement.rowOf(this.#entries[place], place)
  }

  #candidateAt(place: number): Candidate {
    return { at: place, ...this.replacement.traitsOf(this.#rowAt(place)) }
  }
}
