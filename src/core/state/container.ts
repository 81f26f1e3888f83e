/**
 * The program's state: values that are made on first use, know what they were made from, and are made again when that
 * changes. They can be read anywhere (a key handler needs no screen), watched by screens, and replaced in tests.
 *
 * - `state` is a value that others write: `c.set(phase, 'playing')`.
 * - `provider` is made from others: `provider('first', (ref) => ref.watch(visibleChannels)[0])`.
 * - `keyed` is one provider for each key: `programme(7)`.
 * - `byKey` does the same for a state or a setting: `c.set(lastCategory(1), 7)`.
 */
export interface Provider<T> {
  readonly name: string
  make(this: void, ref: Ref<T>): T
  /** How long the value is kept when nobody watches it. */
  readonly keepMs: number
}

export interface State<T> extends Provider<T> {
  readonly writable: true
}

/** What a provider's `make` function receives, to read other values and to change its own. */
export interface Ref<T = unknown> {
  readonly container: Container
  /** Another provider's value. When that changes, this provider is made again. Works only before the first `await`. */
  watch<U>(other: Provider<U>): U
  /** Another provider's present value. Its changes aren't followed. */
  read<U>(other: Provider<U>): U
  /** Gives this provider a new value. Does nothing once it has been made again: late answers of an old run are dropped. */
  set(value: T): void
  /** This provider's present value, or undefined if the provider has been made again since. */
  current(): T | undefined
  /** Runs before the provider is made again, and when it is dropped. */
  onDispose(action: () => void): void
  /**
   * Resolves once the value is in use: at once if somebody watches it or has just read it, else at its next use.
   * Sources wait for this before they load anew, so that a covered page costs nothing and keeps what it showed.
   */
  used(): Promise<void>
}

/** How long a value counts as used after its last reader or watcher. */
const usedForMs = 5000

// `Ref<never>` fits wherever `make` asks for a typed `Ref`, and lets the value's type follow from what `make` returns.
type Make<T> = (ref: Ref<never>) => T

export function provider<T>(name: string, make: Make<T>, { keepMs = Infinity } = {}): Provider<T> {
  return { name, make, keepMs }
}

export function state<T>(name: string, initial: T | Make<T>): State<T> {
  const make = typeof initial === 'function' ? (initial as Make<T>) : () => initial
  return { name, make, keepMs: Infinity, writable: true }
}

/** Makes a provider for each key. Its value is dropped when nobody has used it for `keepMs`. */
export function keyed<K, T>(name: string, make: (ref: Ref<never>, key: K) => T, { keepMs = 30_000 } = {}) {
  return byKey((key: K, text) => provider(`${name}(${text})`, (ref) => make(ref, key), { keepMs }))
}

/**
 * One provider, state or setting for each key, for as long as anybody refers to it. Keys are compared by their JSON
 * text, which `make` gets too:
 * `const lastCategory = byKey((playlistId: number) => state<number | null>(`lastCategory(${playlistId})`, null))`
 */
export function byKey<K, P extends Provider<unknown>>(make: (key: K, text: string) => P): (key: K) => P {
  const made = new Map<string, WeakRef<P>>()
  const forgotten = new FinalizationRegistry((text: string) => {
    // A new provider may have been made for this key since the old one was collected. The new one stays.
    if (!made.get(text)?.deref()) made.delete(text)
  })
  return (key) => {
    const text = JSON.stringify(key)
    const known = made.get(text)?.deref()
    if (known) return known
    const one = make(key, text)
    made.set(text, new WeakRef(one))
    forgotten.register(one, text)
    return one
  }
}

class Entry {
  readonly provider: Provider<unknown>
  value: unknown
  error: unknown
  failed = false
  /** Counts the changes of the value. */
  version = 0
  /** Counts how often the provider was made, so that late calls of an older run are recognised. */
  run = 0
  /** `check`: a source may have changed. The provider is made again only if one really has. */
  freshness: 'fresh' | 'check' | 'stale' = 'stale'
  readonly sources = new Map<Entry, number>()
  readonly dependents = new Set<Entry>()
  readonly listeners = new Set<() => void>()
  toldVersion = 0
  usedAt = 0
  disposals: (() => void)[] = []
  dropTimer: ReturnType<typeof setTimeout> | undefined

  constructor(made: Provider<unknown>) {
    this.provider = made
  }
}

export class Container {
  readonly #entries = new Map<Provider<unknown>, Entry>()
  readonly #overrides = new Map<Provider<unknown>, (ref: Ref<never>) => unknown>()
  readonly #changed = new Set<Entry>()
  /** The runs of providers that wait in `ref.used()`. */
  readonly #resting = new Set<{ entry: Entry; wake(): void }>()
  #depth = 0

  /** Replaces how a provider is made. Call it before the provider's first use. */
  override<T>(replaced: Provider<T>, make: (ref: Ref<T>) => T): this {
    this.#overrides.set(replaced, make as (ref: Ref<never>) => unknown)
    return this
  }

  /**
   * The provider's value. `known` is the value that the caller still has: if the container has dropped its own, the
   * provider finds `known` in `ref.current()`.
   */
  read<T>(wanted: Provider<T>, known?: T): T {
    const entry = this.#fresh(wanted, known)
    this.#use(entry)
    this.#dropLater(entry)
    if (entry.failed) throw entry.error
    return entry.value as T
  }

  set<T>(written: State<T>, value: T) {
    this.#publish(this.#fresh(written), value)
  }

  update<T>(written: State<T>, change: (value: T) => T) {
    this.set(written, change(this.read(written)))
  }

  /** Calls the listener after each change of the value, but not at once. Returns a function that ends this. */
  listen<T>(watched: Provider<T>, listener: () => void, known?: T): () => void {
    const entry = this.#fresh(watched, known)
    clearTimeout(entry.dropTimer)
    // Each call has a function of its own, so that the same listener can be added twice.
    const own = () => listener()
    if (entry.listeners.size === 0) entry.toldVersion = entry.version
    this.#use(entry)
    entry.listeners.add(own)
    return () => {
      entry.listeners.delete(own)
      entry.usedAt = Date.now()
      this.#dropLater(entry)
    }
  }

  /** Makes the provider again: at once if somebody watches it, else on its next use. */
  invalidate(outdated: Provider<unknown>) {
    const entry = this.#entries.get(outdated)
    if (!entry) return
    this.#batch(() => this.#mark(entry, 'stale'))
  }

  /** Runs several writes, after which each listener is called once at most. */
  batch(action: () => void) {
    this.#batch(action)
  }

  dispose() {
    for (const entry of this.#entries.values()) {
      clearTimeout(entry.dropTimer)
      this.#endRun(entry)
      entry.listeners.clear()
    }
    this.#entries.clear()
  }

  #fresh(wanted: Provider<unknown>, known?: unknown): Entry {
    let entry = this.#entries.get(wanted)
    if (!entry) {
      entry = new Entry(wanted)
      entry.value = known
      this.#entries.set(wanted, entry)
    }
    this.#refresh(entry)
    return entry
  }

  #refresh(entry: Entry) {
    if (entry.freshness === 'check') {
      for (const [source, version] of entry.sources) {
        this.#refresh(source)
        if (source.version !== version) {
          entry.freshness = 'stale'
          break
        }
      }
    }
    if (entry.freshness === 'stale') this.#make(entry)
    entry.freshness = 'fresh'
  }

  #make(entry: Entry) {
    this.#endRun(entry)
    const { run } = entry
    for (const source of entry.sources.keys()) {
      source.dependents.delete(entry)
      this.#dropLater(source)
    }
    entry.sources.clear()
    let making = true
    let given = false
    const ref: Ref<unknown> = {
      container: this,
      watch: (other) => {
        if (!making) throw new Error(`${entry.provider.name}: watch belongs before the first await; use read after it`)
        const source = this.#fresh(other)
        clearTimeout(source.dropTimer)
        entry.sources.set(source, source.version)
        source.dependents.add(entry)
        this.#wakeUsed()
        if (source.failed) throw source.error
        return source.value as never
      },
      read: (other) => this.read(other),
      set: (value) => {
        if (run !== entry.run) return
        given ||= making
        if (making) Object.assign(entry, { value, failed: false })
        else this.#publish(entry, value)
      },
      current: () => (run === entry.run ? entry.value : undefined),
      onDispose: (action) => {
        if (run === entry.run) entry.disposals.push(action)
        else action()
      },
      used: () =>
        new Promise((resolve) => {
          if (run === entry.run && !isUsed(entry, Date.now())) this.#resting.add({ entry, wake: resolve })
          else resolve()
        }),
    }
    const before = { value: entry.value, failed: entry.failed, version: entry.version }
    try {
      const make = (this.#overrides.get(entry.provider) ?? entry.provider.make) as (ref: Ref<unknown>) => unknown
      const value = make(ref)
      // A stream may have answered while it was being started: its answer is newer than "loading".
      if (!given) entry.value = value
      entry.failed = false
    } catch (error) {
      entry.error = error
      entry.failed = true
    } finally {
      making = false
    }
    if (before.version === 0 || before.failed || entry.failed || !Object.is(before.value, entry.value)) entry.version++
  }

  /** Ends the run that made the value: its late calls do nothing from now on, and nothing of it is left waiting. */
  #endRun(entry: Entry) {
    entry.run++
    runAll(entry.disposals.splice(0))
    this.#wake((resting) => resting === entry)
  }

  #use(entry: Entry) {
    const now = Date.now()
    const isNew = entry.listeners.size === 0 && now - entry.usedAt >= usedForMs
    entry.usedAt = now
    if (isNew) this.#wakeUsed()
  }

  #wakeUsed() {
    if (this.#resting.size === 0) return
    const now = Date.now()
    this.#wake((entry) => isUsed(entry, now))
  }

  #wake(isDue: (resting: Entry) => boolean) {
    for (const source of this.#resting) {
      if (isDue(source.entry) && this.#resting.delete(source)) source.wake()
    }
  }

  #publish(entry: Entry, value: unknown) {
    if (!entry.failed && Object.is(entry.value, value)) return
    this.#batch(() => {
      entry.value = value
      entry.failed = false
      entry.version++
      this.#changed.add(entry)
      for (const dependent of entry.dependents) this.#mark(dependent, 'check')
    })
  }

  #mark(entry: Entry, freshness: 'check' | 'stale') {
    const known = entry.freshness !== 'fresh'
    if (entry.freshness !== 'stale') entry.freshness = freshness
    this.#changed.add(entry)
    if (!known) for (const dependent of entry.dependents) this.#mark(dependent, 'check')
  }

  #batch(action: () => void) {
    this.#depth++
    try {
      action()
    } finally {
      if (this.#depth === 1) this.#tell()
      this.#depth--
    }
  }

  /**
   * Brings watched values up to date and calls their listeners. Changes that the listeners make are told in the next
   * round.
   */
  #tell() {
    while (this.#changed.size > 0) {
      const changed = [...this.#changed]
      this.#changed.clear()
      for (const entry of changed) {
        if (entry.listeners.size === 0) continue
        this.#refresh(entry)
        if (entry.version === entry.toldVersion) continue
        entry.toldVersion = entry.version
        runAll([...entry.listeners])
      }
    }
  }

  #dropLater(entry: Entry) {
    const { keepMs } = entry.provider
    if (keepMs === Infinity || entry.listeners.size > 0 || entry.dependents.size > 0) return
    clearTimeout(entry.dropTimer)
    entry.dropTimer = setTimeout(() => {
      if (entry.listeners.size > 0 || entry.dependents.size > 0) return
      this.#entries.delete(entry.provider)
      this.#endRun(entry)
      for (const source of entry.sources.keys()) {
        source.dependents.delete(entry)
        this.#dropLater(source)
      }
    }, keepMs)
    // A test or a worker that has finished must not wait for this timer.
    ;(entry.dropTimer as { unref?: () => void }).unref?.()
  }
}

/** Whether a value is in use, by itself or for another value that is made from it. */
function isUsed({ listeners, usedAt, dependents }: Entry, now: number): boolean {
  return (
    listeners.size > 0 || now - usedAt < usedForMs || dependents.values().some((dependent) => isUsed(dependent, now))
  )
}

function runAll(actions: (() => void)[]) {
  for (const action of actions) action()
}
