/** What a source gives that may still be on its way, or may fail. `last` is the value that was there before, if any. */
export type Async<T> = Loading<T> | Data<T> | Failed<T>
export interface Loading<T = never> {
  readonly status: 'loading'
  readonly last?: Data<T>
}
export interface Data<T> {
  readonly status: 'data'
  readonly value: T
}
export interface Failed<T = never> {
  readonly status: 'error'
  readonly error: unknown
  readonly last?: Data<T>
}

export const loading: Loading = { status: 'loading' }
export const data = <T>(value: T): Data<T> => ({ status: 'data', value })
export const failed = (error: unknown): Failed => ({ status: 'error', error })

/** The value once it is there, else the fallback. */
export function valueOr<T, F>(state: Async<T>, fallback: F): T | F {
  return state.status === 'data' ? state.value : fallback
}

/**
 * For screens that keep showing the old value until the new one is there: `useWatch(channels, latestOf)`. "Loading" is
 * left for when there never was one; a failure shows.
 */
export function latestOf<T>(state: Async<T>): Async<T> {
  return (state.status === 'loading' && state.last) || state
}

/**
 * Changes the value, if there is one; loading and failure stay as they are. The last value is changed by the same rule:
 * where that belongs to the new value alone, take `withLast(state, ref.current())`.
 */
export function mapData<T, U>(state: Async<T>, change: (value: T) => U): Async<U> {
  if (state.status === 'data') return data(change(state.value))
  return withLast(state, state.last && data(change(state.last.value)))
}

/**
 * "Loading" or a failure, with the value that a provider had before: `withLast(loading, ref.current())`. The state may
 * come from another source; its own last value is left behind.
 */
export function withLast<T>(state: Loading<unknown> | Failed<unknown>, before?: Async<T>): Async<T> {
  const last = before?.status === 'data' ? before : before?.last
  if (state.status === 'error') return { status: 'error', error: state.error, last }
  return last ? { status: 'loading', last } : loading
}

/** All values together, once each is there; else what is still missing. */
export function allData<const T extends readonly Async<unknown>[]>(states: T): Async<ValuesOf<T>> {
  const missing = states.find((state) => state.status !== 'data')
  if (missing) return withLast(missing as Loading<unknown> | Failed<unknown>)
  return data((states as readonly Data<unknown>[]).map(({ value }) => value) as unknown as ValuesOf<T>)
}
type ValuesOf<T extends readonly Async<unknown>[]> = { [K in keyof T]: T[K] extends Async<infer V> ? V : never }
