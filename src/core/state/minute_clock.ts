import { provider, type Ref } from './container.ts'

/** The time, told once a minute while somebody watches: for what is on now, time lines and ages. */
export const minuteClock = provider(
  'minuteClock',
  (ref: Ref<Date>) => {
    const timer = setInterval(() => ref.set(new Date()), 60_000)
    ref.onDispose(() => clearInterval(timer))
    return new Date()
  },
  // A time that was kept would be an old one.
  { keepMs: 0 },
)
