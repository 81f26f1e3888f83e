/** What a source gives that may still be on its way, or may fail. */
export type Async<T> = Loading | Data<T> | Failed
export interface Loading {
  readonly status: 'loading'
}
export interface Data<T> {
  readonly status: 'data'
  readonly value: T
}
export interface Failed {
  readonly status: 'error'
  readonly error: unknown
}

export const loading: Loading = { status: 'loading' }
export const data = <T>(value: T): Data<T> => ({ status: 'data', value })
export const failed = (error: unknown): Failed => ({ status: 'error', error })

/** The value once it is there, else the fallback. */
export function valueOr<T, F>(state: Async<T>, fallback: F): T | F {
  return state.status === 'data' ? state.value : fallback
}

/** The same state with its value changed; loading and failure stay as they are. */
export function mapData<T, U>(state: Async<T>, change: (value: T) => U): Async<U> {
  return state.status === 'data' ? data(change(state.value)) : state
}
