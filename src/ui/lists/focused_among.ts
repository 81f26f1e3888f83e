import type { FocusNode } from '../focus/focus_tree.ts'

/**
 * Which of these elements holds the item that has the focus, or will get it back with its page; -1 for none. It must stay
 * on the page however far a finger scrolls.
 */
export function focusedAmong(elements: readonly (HTMLElement | null)[], parent: FocusNode | null): number {
  const focused = (parent?.isScope ? parent : parent?.scope)?.lastFocused?.element
  return focused ? elements.findIndex((element) => element?.contains(focused)) : -1
}
