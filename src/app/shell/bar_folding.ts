/** How much of the phone's bar shows: all, its icons alone (on an upright phone), or nothing (on one held sideways). */
export type PhoneBarState = 'full' | 'compact' | 'hidden'

const foldsAfter = 24
const returnsAfterMs = 1200

/** Folds the phone's bar while a finger moves on through a list, and restores it when the finger turns round. */
export class BarFolding {
  readonly #isSideways: () => boolean
  readonly #show: (state: PhoneBarState) => void
  #state: PhoneBarState = 'full'
  #distance = 0
  #returning: ReturnType<typeof setTimeout> | undefined

  constructor(isSideways: () => boolean, show: (state: PhoneBarState) => void) {
    this.#isSideways = isSideways
    this.#show = show
  }

  /** Called when a list has scrolled by this many pixels; down is positive. Only a finger folds the bar. */
  scrolled(by: number, { isAtTop, byFinger }: { isAtTop: boolean; byFinger: boolean }) {
    clearTimeout(this.#returning)
    if (isAtTop || by < 0) return this.restore()
    if (!byFinger) return
    this.#distance += by
    if (this.#distance > foldsAfter) this.#set(this.#isSideways() ? 'hidden' : 'compact')
  }

  scrollEnded() {
    clearTimeout(this.#returning)
    if (this.#state === 'hidden') this.#returning = setTimeout(() => this.restore(), returnsAfterMs)
  }

  restore() {
    this.#distance = 0
    clearTimeout(this.#returning)
    this.#set('full')
  }

  #set(state: PhoneBarState) {
    if (state === this.#state) return
    this.#state = state
    this.#show(state)
  }
}
