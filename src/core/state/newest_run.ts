/**
 * Tells whether an asynchronous piece of work is still the newest of its kind:
 * `const isNewest = this.#opens.start(); await …; if (!isNewest()) return`
 */
export class NewestRun {
  #run = 0

  start(): () => boolean {
    const run = ++this.#run
    return () => run === this.#run
  }

  /** Makes all runs outdated, the newest one too. */
  cancel() {
    this.#run++
  }
}
