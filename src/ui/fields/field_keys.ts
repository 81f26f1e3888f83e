import type { FocusNode } from '../focus/focus_tree.ts'
import type { KeyHandler } from '../focus/keys.ts'

/**
 * Handles keys for a field of a form: Down goes to the next field, Up to the previous one, wherever they stand on the
 * screen.
 */
export function verticalChainKeys(next: FocusNode, previous?: FocusNode): KeyHandler {
  return ({ key, phase }) => {
    if (phase === 'up') return false
    if (key === 'down') return next.requestFocus()
    return key === 'up' && previous !== undefined && previous.requestFocus()
  }
}

/** Handles keys for the buttons below a field: Up goes back to the field, not to whatever is nearest. */
export function upToFieldKeys(field: FocusNode): KeyHandler {
  return ({ key, phase }) => key === 'up' && phase !== 'up' && field.requestFocus()
}
