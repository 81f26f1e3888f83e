/** A value that may still be loading, or may have failed to load. `last` is the value that was there before, if any. */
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

export function valueOr<T, F>(state: Async<T>, fallback: F): T | F {
  return state.status === 'data' ? state.value : fallback
}

/**
 * Gives the last value in place of "loading", for screens that show it until the new one is there: `useWatch(channels,
 * latestOf)`. Without a last value it stays "loading". A failure stays a failure.
 */
export function latestOf<T>(state: Async<T>): Async<T> {
  return (state.status === 'loading' && state.last) || state
}

/**
 * Applies `change` to the value, or to the last value of a state that is loading or has failed. If `change` only fits
 * new values, use `withLast(state, ref.current())` for the other states.
 */
export function mapData<T, U>(state: Async<T>, change: (value: T) => U): Async<U> {
  if (state.status === 'data') return data(change(state.value))
  return withLast(state, state.last && data(change(state.last.value)))
}

/**
 * Adds the earlier value of a `provider` to "loading" or to a failure: `withLast(loading, ref.current())`. A last value
 * in `state` itself is dropped, since `state` may come from another source.
 */
export function withLast<T>(state: Loading<unknown> | Failed<unknown>, before?: Async<T>): Async<T> {
  const last = before?.status === 'data' ? before : before?.last
  if (state.status === 'error') return { status: 'error', error: state.error, last }
  return last ? { status: 'loading', last } : loading
}

/** All values together, once every state has one. Until then, the first state without a value. */
export function allData<const T extends readonly Async<unknown>[]>(states: T): Async<ValuesOf<T>> {
  const missing = states.find((state) => state.status !== 'data')
  if (missing) return withLast(missing as Loading<unknown> | Failed<unknown>)
  return data((states as readonly Data<unknown>[]).map(({ value }) => value) as unknown as ValuesOf<T>)
}
type ValuesOf<T extends readonly Async<unknown>[]> = { [K in keyof T]: T[K] extends Async<infer V> ? V : never }
