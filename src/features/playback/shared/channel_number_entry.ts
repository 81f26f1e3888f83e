import { Emitter } from '../../../core/state/emitter.ts'

const waitMs = 1500
const mostDigits = 5

export interface ShownNumber {
  /** The digits as typed, including zeros at the start. */
  readonly digits: string
  /** Whether no channel has this number. */
  readonly isMissing: boolean
}

/**
 * Collects the digits of a channel number that is typed on the remote. 1.5 s after the last digit, or at once with OK,
 * it goes to that channel.
 */
export class ChannelNumberEntry {
  /** What `ChannelNumberCard` shows. */
  state: ShownNumber | null = null
  readonly #goTo: (number: number) => Promise<boolean> | boolean
  readonly #changes = new Emitter<void>()
  #timer: ReturnType<typeof setTimeout> | undefined

  /** `goTo` answers false when no channel has the number. */
  constructor(goTo: (number: number) => Promise<boolean> | boolean) {
    this.#goTo = goTo
  }

  readonly listen = (changed: () => void) => this.#changes.listen(changed)

  get isTyping() {
    return this.state?.isMissing === false
  }

  type(digit: string) {
    const typed = this.isTyping ? this.state!.digits : ''
    if (typed.length === mostDigits) return
    this.#show({ digits: typed + digit, isMissing: false }, () => this.commit())
  }

  commit() {
    const typed = this.state
    if (!typed || typed.isMissing) return
    this.clear()
    const tell = (isFound: boolean) => {
      // If the user has already begun another number, that one stays on the screen.
      if (!isFound && !this.state) this.#show({ ...typed, isMissing: true }, () => this.clear())
    }
    Promise.resolve(this.#goTo(Number(typed.digits)))
      .then(tell)
      .catch((error: unknown) => reportError(error))
  }

  /** Removes the typed number, without going to a channel. */
  readonly clear = () => this.#show(null, () => {})

  #show(state: ShownNumber | null, later: () => void) {
    clearTimeout(this.#timer)
    this.state = state
    if (state) this.#timer = setTimeout(later, waitMs)
    this.#changes.emit()
  }
}
