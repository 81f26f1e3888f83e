/*
 * Runs providers, states and sources through a real container and checks the values that come out
 * as well as how often makers, listeners and disposals are called. Each test has its own
 * container, so no values carry over. Most tests call `listen` first, since a write brings only
 * listened values up to date at once and leaves the others until they are read. Tests of waiting
 * use fake timers, which move `Date.now` along with `setTimeout`, so the container's use times and
 * drop timers agree.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { data, failed, latestOf, loading, type Async } from './async.ts'
import { byKey, Container, keyed, provider, state, type Ref } from './container.ts'
import { fromPromise, fromStream } from './sources.ts'

test('a derived value follows its sources, is made only when needed, and tells only real changes', () => {
  const c = new Container()
  const count = state('count', 1)
  const make = vi.fn((n: number) => n > 10)
  const isLarge = provider('isLarge', (ref) => make(ref.watch(count)))
  const label = provider('label', (ref) => (ref.watch(isLarge) ? 'large' : 'small'))
  expect(make).not.toHaveBeenCalled()
  const told = vi.fn()
  const stop = c.listen(label, told)
  // `isLarge` is made again and is still false, so its version stays and `label` is neither made
  // again nor told.
  c.set(count, 2)
  expect([c.read(label), told.mock.calls.length]).toEqual(['small', 0])
  c.set(count, 11)
  expect([c.read(label), told.mock.calls.length]).toEqual(['large', 1])
  stop()
  make.mockClear()
  // Without a listener these writes only mark `isLarge` and `label` as `check`; the read below
  // makes them.
  c.set(count, 1)
  c.set(count, 2)
  expect(make).not.toHaveBeenCalled()
  expect(c.read(label)).toBe('small')
})

test('writes in a batch are told as one', () => {
  const c = new Container()
  const a = state('a', 1)
  const b = state('b', 1)
  const sum = provider('sum', (ref) => ref.watch(a) + ref.watch(b))
  const seen: number[] = []
  c.listen(sum, () => seen.push(c.read(sum)))
  // Both writes only mark `sum`, which is made when the batch ends. Written one by one, they would
  // give 6 and then 10.
  c.batch(() => {
    c.set(a, 5)
    c.set(b, 5)
  })
  expect(seen).toEqual([10])
})

test('a stream starts again when its source changes, carries the last value, and the old one is heard no more', () => {
  const c = new Container()
  const id = state('id', 1)
  const emitters = new Map<number, (value: string) => void>()
  const failures = new Map<number, (error: unknown) => void>()
  const stopped: number[] = []
  const rows = provider<Async<string>>('rows', (ref) => {
    const current = ref.watch(id)
    return fromStream(ref, (emit, fail) => {
      failures.set(current, fail)
      emitters.set(current, emit)
      return () => stopped.push(current)
    })
  })
  c.listen(rows, () => {})
  emitters.get(1)!('one')
  expect(c.read(rows)).toEqual(data('one'))
  c.set(id, 2)
  // The value outlives the run that made it, so the new run finds `data('one')` in `ref.current()`
  // and carries it as `last`.
  expect([c.read(rows), stopped]).toEqual([{ ...loading, last: data('one') }, [1]])
  // This calls the `ref.set` of the first run, whose number no longer matches the entry's.
  emitters.get(1)!('late')
  expect(latestOf(c.read(rows))).toEqual(data('one'))
  emitters.get(2)!('two')
  expect(c.read(rows)).toEqual(data('two'))
  failures.get(2)!('down')
  expect(latestOf(c.read(rows))).toEqual({ ...failed('down'), last: data('two') })
  // The value before this run is a failure, so `withLast` passes on that failure's own `last`.
  c.set(id, 3)
  expect(latestOf(c.read(rows))).toEqual(data('two'))
})

test('what depends on a failed source is made again when the source recovers', async () => {
  const c = new Container()
  let works = false
  const source = provider('source', () => {
    if (!works) throw new Error('down')
    return 'up'
  })
  // `watch` records the source before it throws the source's error. Without that link, the
  // recovery would never reach this provider.
  const dependent = provider('dependent', (ref) => ref.watch(source).toUpperCase())
  const told = vi.fn()
  c.listen(dependent, told)
  expect(() => c.read(dependent)).toThrow('down')
  works = true
  // The container can't see `works` change, so the source has to be marked by hand.
  c.invalidate(source)
  expect([c.read(dependent), told.mock.calls.length]).toEqual(['UP', 1])
})

test('a value written while the first load runs wins over the load', async () => {
  const c = new Container()
  const load = Promise.withResolvers<string>()
  const name = state<Async<string>>('name', (ref) => fromPromise(ref, () => load.promise))
  expect(c.read(name)).toBe(loading)
  c.set(name, data('written'))
  load.resolve('loaded')
  // `fromPromise` attached its handler to this promise earlier, so the loaded answer has already
  // been turned away when the test goes on.
  await load.promise
  expect(c.read(name)).toEqual(data('written'))
})

test('a keyed value is dropped some time after its last watcher', () => {
  vi.useFakeTimers()
  const c = new Container()
  const dropped = vi.fn()
  const programme = keyed('programme', (ref, id: number) => {
    ref.onDispose(dropped)
    return id * 2
  })
  const stop = c.listen(programme(7), () => {})
  expect(programme(7)).toBe(programme(7))
  vi.advanceTimersByTime(60_000)
  stop()
  vi.advanceTimersByTime(29_000)
  expect(dropped).not.toHaveBeenCalled()
  // Reading starts the 30 seconds anew: stopped at 60 s, the value would go at 90 s, but this read
  // at 89 s moves that to 119 s.
  expect(c.read(programme(7))).toBe(14)
  vi.advanceTimersByTime(31_000)
  expect(dropped).toHaveBeenCalledOnce()
  vi.useRealTimers()
})

test('a source that rests goes on as soon as something in use depends on it', async () => {
  vi.useFakeTimers()
  const c = new Container()
  const goOn = vi.fn()
  let ask = () => {}
  const source = provider('source', (ref) => {
    ask = () => void ref.used().then(goOn, expect.unreachable)
    return 1
  })
  const isShown = state('isShown', false)
  c.listen(
    provider('page', (ref) => ref.watch(isShown) && ref.watch(source)),
    () => {},
  )
  c.read(source)
  // A read counts as use for 5000 ms, so after 6000 ms `ask` has to wait.
  await vi.advanceTimersByTimeAsync(6000)
  ask()
  await vi.advanceTimersByTimeAsync(0)
  expect(goOn).not.toHaveBeenCalled()
  // `page` is made again and watches `source`, which is then in use through the listener of
  // `page`.
  c.set(isShown, true)
  await vi.advanceTimersByTimeAsync(0)
  expect(goOn).toHaveBeenCalledOnce()
  vi.useRealTimers()
})

test('a covered page finds its rows again when they were dropped meanwhile', () => {
  const c = new Container()
  const rows = keyed('rows', (ref: Ref<Async<string[]>>, _category: number) => fromStream(ref, () => () => {}))
  const shown = data(['one'])
  // The new container has no entry for these rows, just as after a drop. `shown` becomes the
  // entry's value before the first run, which keeps it as `last`.
  c.listen(rows(7), () => {}, shown)
  expect(latestOf(c.read(rows(7)))).toBe(shown)
})

test('what nobody uses any more is forgotten, and what was written stays', async () => {
  // V8 adds `gc` only to contexts created after the flag is set, so it is fetched from a new one.
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const made: number[] = []
  const choice = byKey((key: number) => {
    made.push(key)
    return state(`choice(${key})`, 'none')
  })
  const c = new Container()
  choice(1)
  // The container's entry refers to this provider, which keeps it from being collected. Nothing
  // holds on to the one for key 1.
  c.set(choice(2), 'written')
  // The garbage collector keeps what was used in this turn of the event loop.
  await new Promise((resolve) => setTimeout(resolve))
  collect()
  choice(1)
  expect(c.read(choice(2))).toBe('written')
  expect(made).toEqual([1, 2, 1])
})
