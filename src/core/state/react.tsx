import { createContext, use, useCallback, useRef, useSyncExternalStore, type ReactNode } from 'react'
import type { Container, Provider } from './container.ts'

const ContainerContext = createContext<Container | null>(null)

export function ContainerScope({ container, children }: { container: Container; children: ReactNode }) {
  return <ContainerContext value={container}>{children}</ContainerContext>
}

export function useContainer(): Container {
  const container = use(ContainerContext)
  if (!container) throw new Error('there is no ContainerScope around this')
  return container
}

/** The value of a `provider` or `state`, or a part of it. The screen renders again only when that part changes. */
export function useWatch<T>(watched: Provider<T>): T
export function useWatch<T, P>(watched: Provider<T>, part: (value: T) => P): P
export function useWatch<T, P>(watched: Provider<T>, part?: (value: T) => P): T | P {
  const container = useContainer()
  // The part is taken once for each value. Otherwise a new list from `filter` would look like a change at every render.
  const last = useRef<{ watched: Provider<T>; from: T; part: typeof part; value: T | P } | null>(null)
  // The value on the screen. The container may drop it while the page is covered, and then gets it back from here.
  const shown = useCallback(() => (last.current?.watched === watched ? last.current.from : undefined), [watched])
  const listen = useCallback(
    (changed: () => void) => container.listen(watched, changed, shown()),
    [container, watched, shown],
  )
  const snapshot = () => {
    const from = container.read(watched, shown())
    const known = last.current
    if (known?.watched === watched && Object.is(known.from, from) && known.part === part) return known.value
    const value = part ? part(from) : from
    last.current = { watched, from, part, value }
    return value
  }
  return useSyncExternalStore(listen, snapshot)
}
