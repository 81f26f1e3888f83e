import { provider, type Ref } from './container.ts'

/**
 * The present time, updated as each minute begins while somebody watches. For clocks, time lines, ages and what is on.
 */
export const minuteClock = provider(
  'minuteClock',
  (ref: Ref<Date>) => {
    let timer: ReturnType<typeof setTimeout>
    const wait = () => (timer = setTimeout(tell, 60_000 - (Date.now() % 60_000)))
    const tell = () => {
      wait()
      ref.set(new Date())
    }
    wait()
    ref.onDispose(() => clearTimeout(timer))
    return new Date()
  },
  // Drops the value when nobody watches it, since it would become an old time.
  { keepMs: 0 },
)
