import type { FocusNode } from '../focus/focus_tree.ts'

/**
 * Finds the element that holds the focused item, or the one that gets the focus back with its page; -1 if none does. A
 * list must keep that element on the page, however far a finger scrolls.
 */
export function focusedAmong(elements: readonly (HTMLElement | null)[], parent: FocusNode | null): number {
  const focused = (parent?.isScope ? parent : parent?.scope)?.lastFocused?.element
  return focused ? elements.findIndex((element) => element?.contains(focused)) : -1
}
