import type { Remote } from '../../../platform/calls/peer.ts'
import type { PinAttemptsService } from '../../../platform/contracts.ts'

export const pinLength = 4
/** How long the last digit is shown before the PIN is checked. Until then it can be deleted. */
const restMs = 80

export interface PinQuestion {
  /** Checks a PIN. Left out where a new PIN is being chosen, so that any will do. */
  readonly verify?: (pin: string) => Promise<boolean> | boolean
  /** Counts wrong PINs, and locks the pad after too many. */
  readonly attempts?: Remote<PinAttemptsService>
}

export interface PinEntryState {
  readonly digits: string
  readonly isChecking: boolean
  /** Whether the last PIN was wrong. */
  readonly isWrong: boolean
  /** After too many wrong PINs: the time until the pad takes digits again. Otherwise 0. */
  readonly lockedForMs: number
}

/** The state of the PIN pad, and what its keys do. */
export class PinEntry {
  state: PinEntryState = { digits: '', isChecking: false, isWrong: false, lockedForMs: 0 }
  readonly #question: PinQuestion
  readonly #accept: (pin: string) => void
  readonly #listeners = new Set<() => void>()
  #isShown = false
  #resting: ReturnType<typeof setTimeout> | undefined
  #countdown: ReturnType<typeof setInterval> | undefined

  constructor(question: PinQuestion, accept: (pin: string) => void) {
    this.#question = question
    this.#accept = accept
  }

  readonly listen = (changed: () => void) => {
    this.#listeners.add(changed)
    return () => this.#listeners.delete(changed)
  }

  /** Call this when the pad is shown, and the function that it returns when the pad goes. */
  start(): () => void {
    this.#isShown = true
    this.#followLockout()
    return () => {
      this.#isShown = false
      clearTimeout(this.#resting)
      clearInterval(this.#countdown)
    }
  }

  type(digit: string) {
    const { digits, isChecking, lockedForMs } = this.state
    if (isChecking || lockedForMs > 0 || digits.length === pinLength) return
    this.#publish({ digits: digits + digit, isWrong: false })
    if (digits.length + 1 < pinLength) return
    this.#resting = setTimeout(() => {
      this.#submit().catch(reportError)
    }, restMs)
  }

  erase() {
    if (this.state.isChecking) return
    clearTimeout(this.#resting)
    this.#publish({ digits: this.state.digits.slice(0, -1) })
  }

  async #submit() {
    const { digits } = this.state
    const { verify, attempts } = this.#question
    if (!verify) return this.#accept(digits)
    this.#publish({ isChecking: true })
    // Counts the try while the PIN is still being checked, so that ending the program doesn't undo a wrong try.
    const [isPin, hasCounted = true] = await Promise.all([verify(digits), attempts?.countFailure()])
    const isRight = isPin && hasCounted
    if (isRight) attempts?.forget().catch(reportError)
    if (!this.#isShown) return
    if (isRight) return this.#accept(digits)
    this.#publish({ digits: '', isChecking: false, isWrong: true })
    this.#followLockout()
  }

  #followLockout() {
    clearInterval(this.#countdown)
    const { attempts } = this.#question
    if (!attempts) return
    const show = async () => {
      const lockedForMs = await attempts.lockedForMs()
      if (lockedForMs === 0) clearInterval(this.#countdown)
      this.#publish({ lockedForMs })
    }
    const follow = () => void show().catch(reportError)
    this.#countdown = setInterval(follow, 1000)
    follow()
  }

  #publish(change: Partial<PinEntryState>) {
    this.state = { ...this.state, ...change }
    for (const listener of this.#listeners) listener()
  }
}
