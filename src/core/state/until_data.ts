import type { Async } from './async.ts'
import type { Container, Provider } from './container.ts'

/** Resolves with the value once it is there, or with undefined when `signal` aborts. Rejects if loading fails. */
export function untilData<T>(c: Container, watched: Provider<Async<T>>, signal: AbortSignal): Promise<T | undefined> {
  const { promise, resolve, reject } = Promise.withResolvers<T | undefined>()
  const end = (answer: () => void) => {
    stop()
    signal.removeEventListener('abort', giveUp)
    answer()
  }
  const giveUp = () => end(() => resolve(undefined))
  const look = () => {
    const now = c.read(watched)
    if (now.status === 'data') end(() => resolve(now.value))
    if (now.status === 'error') end(() => reject(now.error as Error))
  }
  const stop = c.listen(watched, look)
  signal.addEventListener('abort', giveUp)
  if (signal.aborted) giveUp()
  else look()
  return promise
}
