import { focusHapticTick } from '../../core/device/haptics.ts'
import { Emitter } from '../../core/state/emitter.ts'
import type { Language } from '../../core/translations/languages.ts'
import type { KeyName, KeyPress } from '../focus/keys.ts'
import { clearText, deleteBackward, insertText, moveCaret, replaceTyped } from './edit_text.ts'
import type { KeyAction, PlacedKey } from './key_rows.ts'
import type { KeyboardTarget } from './keyboard_state.ts'

const holdMs = 450
const repeatMs = 60
const arrows: ReadonlySet<KeyName> = new Set(['left', 'right', 'up', 'down'])

export interface DeckState {
  readonly alphabet: Language
  readonly signs: boolean
  /** The variants that a held key offers, such as letters with accents, shown above that key. */
  readonly variants: { readonly of: PlacedKey; readonly row: number; readonly texts: readonly string[] } | null
}

type Place = readonly [row: number, column: number]

/**
 * Runs the on-screen keyboard: where the focus is among its keys, and what pressing and holding them does. Focus and
 * capitals are written straight to the page, so a key press renders nothing but the text field.
 */
export class KeyDeck {
  state: DeckState
  /** True while the on-screen keyboard changes the text. Other changes come from a real keyboard. */
  isTyping = false
  readonly #changes = new Emitter<void>()
  readonly #close: () => void
  #target: KeyboardTarget | null = null
  /** The element with a child for each row, which has a child for each key. */
  #panel: HTMLElement | null = null
  /** The element whose text a screen reader speaks. */
  #voice: HTMLElement | null = null
  #rows: PlacedKey[][] = []
  #place: Place = [0, 0]
  /** The horizontal position that Up and Down keep to, as a part of the keyboard's width. */
  #column = 0
  #variant = 0
  /** What the held key has typed already. A chosen variant replaces it. */
  #typed = ''
  #shift: 'off' | 'once' | 'locked' = 'off'
  #wroteLatinLast = false
  #holding: ReturnType<typeof setTimeout> | undefined
  readonly #keyActions: Partial<Record<KeyName, () => void>> = {
    left: () => this.#moveSideways(-1),
    right: () => this.#moveSideways(1),
    up: () => this.#moveBetweenRows(-1),
    down: () => this.#moveBetweenRows(1),
    ok: () => this.#press(),
    menu: () => this.#offerVariants(''),
    back: () => (this.state.variants ? this.#set({ variants: null }) : this.#close()),
  }

  constructor(alphabet: Language, close: () => void) {
    this.state = { alphabet, signs: false, variants: null }
    this.#close = close
  }

  readonly listen = (changed: () => void) => this.#changes.listen(changed)

  /** Starts typing into another field. */
  serve(target: KeyboardTarget, language: Language) {
    this.#target = target
    this.#rows = []
    this.#setShift('off')
    const isLatin = target.prefersLatin || this.#wroteLatinLast
    this.#set({ alphabet: language === 'ar' && isLatin ? 'en' : language, signs: false, variants: null })
  }

  /**
   * Called when these keys have been drawn. The focus stays where it was; for a new field it begins near the most used
   * keys.
   */
  show(panel: HTMLElement, voice: HTMLElement, rows: PlacedKey[][]) {
    const isNew = this.#rows.length === 0
    this.#panel = panel
    this.#voice = voice
    this.#rows = rows
    this.#setShift(this.#shift)
    this.#focus(isNew ? this.#firstPlace() : [this.#place[0], this.#columnIn(this.#place[0])])
  }

  /** Called when the keyboard closes. */
  leave() {
    this.release()
    this.#panel?.querySelector('[data-focused]')?.removeAttribute('data-focused')
    this.#set({ variants: null })
  }

  onKey({ key, phase }: KeyPress): boolean {
    const action = this.#keyActions[key]
    if (!action) return false
    if (phase === 'up') this.release()
    else if (phase === 'down' || arrows.has(key)) action()
    return true
  }

  /** Called when a finger comes down on a key or on a variant. */
  touch(element: Element) {
    const { at, variant } = element.closest<HTMLElement>('[data-at], [data-variant]')?.dataset ?? {}
    if (variant !== undefined) return this.#focusVariant(Number(variant))
    this.#set({ variants: null })
    if (at === undefined) return
    const [row, column] = at.split(' ').map(Number) as [number, number]
    this.#focus([row, column])
    this.#column = centreOf(this.#focused)
    this.#press()
  }

  /** Called when a finger moves: it may slide from the held key to a variant. */
  slide(element: Element | null) {
    const variant = element?.closest<HTMLElement>('[data-variant]')?.dataset.variant
    if (variant !== undefined) this.#focusVariant(Number(variant))
  }

  lift(element: Element | null) {
    this.release()
    if (this.state.variants && element?.closest('[data-variant]')) this.#chooseVariant()
  }

  /** Ends the holding of a key. Called when the key is released, and whenever its release might be missed. */
  release() {
    // `clearTimeout` ends an interval too.
    clearTimeout(this.#holding)
    this.#elementAt(this.#place)?.removeAttribute('data-pressed')
  }

  #moveSideways(step: number) {
    if (this.state.variants) return this.#focusVariant(this.#variant + step)
    const [row, column] = this.#place
    if (!this.#rows[row]![column + step]) return
    this.#focus([row, column + step])
    this.#column = centreOf(this.#focused)
  }

  #moveBetweenRows(step: number) {
    if (this.state.variants) return this.#set({ variants: null })
    const row = this.#place[0] + step
    if (this.#rows[row]) this.#focus([row, this.#columnIn(row)])
  }

  /** Finds the key in the column that was last chosen sideways, so that Up and Down go straight on past a wide key. */
  #columnIn(row: number): number {
    const distances = this.#rows[row]!.map(({ x, width }) => Math.max(x - this.#column, this.#column - x - width, 0))
    return distances.indexOf(Math.min(...distances))
  }

  #firstPlace(): Place {
    const { kind, field } = this.#target!
    const wanted = kind === 'number' ? '5' : kind === 'address' && field.value === '' ? 'http://' : 'g'
    const places = this.#rows.flatMap((keys, row) =>
      keys.map(({ key }, column) => ({ key, place: [row, column] as const })),
    )
    const find = (text: string) => places.find(({ key }) => 'text' in key && key.text === text)?.place
    const place = find(wanted) ?? find('ا') ?? [0, 0]
    this.#column = centreOf(this.#rows[place[0]]![place[1]]!)
    return place
  }

  get #focused(): PlacedKey {
    return this.#rows[this.#place[0]]![this.#place[1]]!
  }

  #elementAt([row, column]: Place) {
    return this.#panel?.children[row]?.children[column]
  }

  #focus(place: Place) {
    this.release()
    this.#panel!.querySelector('[data-focused]')?.removeAttribute('data-focused')
    this.#place = place
    const element = this.#elementAt(place)!
    element.setAttribute('data-focused', '')
    this.#speak(element.ariaLabel!)
  }

  #speak(name: string) {
    this.#voice!.textContent = this.#shift === 'off' ? name : capital(name)
  }

  #press() {
    if (this.state.variants) return this.#chooseVariant()
    const { key } = this.#focused
    focusHapticTick()
    this.#elementAt(this.#place)!.setAttribute('data-pressed', '')
    if ('action' in key) return this.#act(key.action)
    const text = this.#shift === 'off' ? key.text : capital(key.text)
    this.#type(() => insertText(text))
    if (this.#shift === 'once') this.#setShift('off')
    if (key.variants.length > 0) this.#holding = setTimeout(() => this.#offerVariants(text), holdMs)
  }

  #act(action: KeyAction) {
    switch (action) {
      case 'delete':
        return this.#repeat(deleteBackward)
      case 'caretLeft':
        return this.#repeat(() => moveCaret('left'))
      case 'caretRight':
        return this.#repeat(() => moveCaret('right'))
      case 'clear':
        return this.#type(() => clearText(this.#target!.field))
      case 'shift':
        return this.#setShift(this.#shift === 'off' ? 'once' : this.#shift === 'once' ? 'locked' : 'off')
      case 'signs':
        return this.#set({ signs: !this.state.signs })
      case 'alphabet': {
        const alphabet = this.state.alphabet === 'ar' ? 'en' : 'ar'
        if (!this.#target!.prefersLatin) this.#wroteLatinLast = alphabet === 'en'
        return this.#set({ alphabet, signs: false })
      }
      case 'done': {
        const { onSubmit } = this.#target!
        this.#close()
        return onSubmit?.()
      }
    }
  }

  #repeat(action: () => unknown) {
    this.#type(action)
    this.#holding = setTimeout(() => {
      this.#holding = setInterval(() => this.#type(action), repeatMs)
    }, holdMs)
  }

  #type(change: () => unknown) {
    this.isTyping = true
    try {
      change()
    } finally {
      this.isTyping = false
    }
  }

  /** Shows the variants of the held key. `typed` is the text that the key has already put into the field. */
  #offerVariants(typed: string) {
    const { key } = this.#focused
    if (!('text' in key) || key.variants.length === 0) return
    const isCapital = typed === '' ? this.#shift !== 'off' : typed !== key.text
    this.#typed = typed
    this.#variant = 0
    this.#set({
      variants: {
        of: this.#focused,
        row: this.#place[0],
        texts: isCapital ? key.variants.map(capital) : key.variants,
      },
    })
    this.#speak(this.state.variants!.texts[0]!)
  }

  #focusVariant(index: number) {
    const elements = this.#panel!.parentElement!.querySelectorAll('[data-variant]')
    if (!elements[index]) return
    elements[this.#variant]?.removeAttribute('data-focused')
    this.#variant = index
    elements[index].setAttribute('data-focused', '')
    this.#speak(elements[index].ariaLabel!)
  }

  #chooseVariant() {
    const text = this.state.variants!.texts[this.#variant]!
    this.#type(() => replaceTyped(this.#typed, text))
    if (this.#shift === 'once') this.#setShift('off')
    this.#set({ variants: null })
  }

  #setShift(shift: 'off' | 'once' | 'locked') {
    this.#shift = shift
    if (this.#panel) this.#panel.dataset.shift = shift
  }

  #set(change: Partial<DeckState>) {
    if (Object.entries(change).every(([name, value]) => this.state[name as keyof DeckState] === value)) return
    this.state = { ...this.state, ...change }
    this.#changes.emit()
  }
}

const centreOf = ({ x, width }: PlacedKey) => x + width / 2

/** Capitalises a single letter; "http://" and ".com" stay as they are. */
const capital = (text: string) => (text.length === 1 ? text.toUpperCase() : text)
