import type { FocusNode } from '../focus/focus_tree.ts'

/**
 * Finds the index of the element that holds the focused item, or -1. On a covered page, that is the item that gets the
 * focus back later. A list must keep the element on the page, however far a finger scrolls.
 */
export function focusedAmong(elements: readonly (HTMLElement | null)[], parent: FocusNode | null): number {
  const focused = (parent?.isScope ? parent : parent?.scope)?.lastFocused?.element
  return focused ? elements.findIndex((element) => element?.contains(focused)) : -1
}
