import type { FocusNode } from '../../../ui/focus/focus_tree.ts'

/** For a message while the sheet stays open: it leaves the sheet's buttons free. */
export const aboveButtons = (saveNode: FocusNode) => ({
  bottomInset: saveNode.element!.closest('footer')!.offsetHeight,
})
