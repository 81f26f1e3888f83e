import { data, failed, loading, withLast, type Async } from './async.ts'
import type { Ref } from './container.ts'

/**
 * Makes a promise's answer the value of a `provider`: first loading, then data or error. If the provider gets another
 * value before the answer comes, that value stays.
 */
export function fromPromise<T>(ref: Ref<Async<T>>, start: () => Promise<T>): Async<T> {
  const waiting = withLast(loading, ref.current())
  const answer = (state: Async<T>) => {
    if (ref.current() === waiting) ref.set(state)
  }
  start().then(
    (value) => answer(data(value)),
    (error: unknown) => answer(withLast(failed(error), waiting)),
  )
  return waiting
}

/**
 * Gives a `provider` each value of a stream. `start` gets two functions, which take values and failures. It returns a
 * function that stops the stream: this is called when the provider is made again or dropped.
 */
export function fromStream<T>(
  ref: Ref<Async<T>>,
  start: (emit: (value: T) => void, fail: (error: unknown) => void) => () => void,
): Async<T> {
  const waiting = withLast(loading, ref.current())
  ref.onDispose(
    start(
      (value) => ref.set(data(value)),
      (error) => ref.set(withLast(failed(error), ref.current())),
    ),
  )
  return waiting
}

/** The value once it has stayed the same for `restMs`, and until then the one before it. */
export function rested<T>(ref: Ref<T>, value: T, restMs: number): T {
  const before = ref.current()
  if (before === undefined || before === value) return value
  const timer = setTimeout(() => ref.set(value), restMs)
  ref.onDispose(() => clearTimeout(timer))
  return before
}

/** How long to wait before a worker that died is followed again. By then it has been restarted. */
const restartMs = 1500

/** Follows a worker until the provider is made again or dropped. If the worker dies, its successor is followed. */
export function followWorker(
  ref: Pick<Ref<unknown>, 'onDispose'>,
  watch: (signal: AbortSignal) => Promise<unknown>,
  died: (error: unknown) => void,
) {
  const stopping = new AbortController()
  ref.onDispose(() => stopping.abort())
  const follow = () => {
    watch(stopping.signal).catch((error: unknown) => {
      if (stopping.signal.aborted) return
      died(error)
      setTimeout(follow, restartMs)
    })
  }
  follow()
}
