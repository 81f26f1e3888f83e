import { FocusNode, focusTree } from '../../ui/focus/focus_tree.ts'

/**
 * The focus in the side rail or the phone's bar. Arrows stay inside. When the focus leaves, it returns to where it was
 * on the page.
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
        // Something on the page was touched or has asked for the focus, so the page comes back to the front.
        focusTree.enterScope(this.#page)
      }
    })
  }

  /**
   * Puts the focus back into the rail or bar at each arrow key, since a page that was just chosen takes the focus once
   * its first item is there.
   */
  stay() {
    if (focusTree.front === this.scope) return
    this.#page = focusTree.front
    focusTree.enterScope(this.scope)
  }

  leave() {
    if (this.scope.hasFocus && this.#page) focusTree.enterScope(this.#page)
  }
}

/** The `reveal` of the rail's and the bar's focus zones. Their items are always in view: there is nothing to scroll. */
export const stayInPlace = () => {}
