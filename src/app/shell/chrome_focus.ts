import { FocusNode, focusTree } from '../../ui/focus/focus_tree.ts'

/**
 * The side rail or the phone's bar. Arrows stay inside it, and when it is left, the page has the focus again where it
 * had it before.
 */
export class ChromeFocus {
  readonly scope = new FocusNode('shell.chrome', { isScope: true, skipTraversal: true })
  #page: FocusNode | null = null

  constructor() {
    this.scope.listen((hasFocus) => {
      const { front } = focusTree
      if (hasFocus) {
        if (front !== this.scope) this.#page = front
        focusTree.enterScope(this.scope)
      } else if (front === this.scope && this.#page) {
        // Something on the page was touched, or asked for the focus.
        focusTree.enterScope(this.#page)
      }
    })
  }

  /** For each arrow: a page that was chosen just now, and still looks for its first item, must not take the focus away. */
  stay() {
    if (focusTree.front === this.scope) return
    this.#page = focusTree.front
    focusTree.enterScope(this.scope)
  }

  leave() {
    if (this.scope.hasFocus && this.#page) focusTree.enterScope(this.#page)
  }
}

/** For `reveal` of its zone: all of it is always in view, so nothing is measured or scrolled. */
export const stayInPlace = () => {}
