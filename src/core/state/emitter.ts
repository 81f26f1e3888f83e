/** A stream of values with any number of listeners; late events of a closed one are dropped. */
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

/** The listening half, for those who mustn't emit. */
export type Stream<T> = Pick<Emitter<T>, 'listen'>
