/** A stream of values with any number of listeners. Once closed, it drops late events. */
export class Emitter<T> {
  readonly #listeners = new Set<(value: T) => void>()
  #closed = false

  listen(listener: (value: T) => void): () => void {
    const own = (value: T) => listener(value)
    if (!this.#closed) this.#listeners.add(own)
    return () => this.#listeners.delete(own)
  }

  emit(value: T) {
    for (const listener of this.#listeners) listener(value)
  }

  close() {
    this.#closed = true
    this.#listeners.clear()
  }

  get hasListeners() {
    return this.#listeners.size > 0
  }
}

/** The half of an emitter for those who listen but mustn't emit. */
export type Stream<T> = Pick<Emitter<T>, 'listen'>
