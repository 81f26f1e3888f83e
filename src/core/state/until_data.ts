import type { Async } from './async.ts'
import type { Container, Provider } from './container.ts'

/** The value as soon as it is there; none once nobody waits for it any more. */
export function untilData<T>(c: Container, watched: Provider<Async<T>>, signal: AbortSignal): Promise<T | undefined> {
  return new Promise((resolve) => {
    const end = (value?: T) => {
      stop()
      signal.removeEventListener('abort', giveUp)
      resolve(value)
    }
    const giveUp = () => end()
    const look = () => {
      const now = c.read(watched)
      if (now.status === 'data') end(now.value)
    }
    const stop = c.listen(watched, look)
    signal.addEventListener('abort', giveUp)
    if (signal.aborted) end()
    else look()
  })
}
