/** How much of the phone's bar shows. Upright it folds to its icons, sideways it makes way altogether. */
export type PhoneBarState = 'full' | 'compact' | 'hidden'

const foldsAfter = 24
const returnsAfterMs = 1200

/** The bar gives way while a finger moves on through a list, and comes back when it turns round. */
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

  /** By so many pixels, down being positive. Only a finger folds the bar, not a list that moves for another reason. */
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
