import { provider, type Ref } from './container.ts'

/** The time, told as each minute begins while somebody watches: for clocks, what is on now, time lines and ages. */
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
  // A time that was kept would be an old one.
  { keepMs: 0 },
)
