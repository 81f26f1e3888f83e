import { userMessageForError } from '../../core/errors/user_messages.ts'
import type { Container } from '../../core/state/container.ts'
import { messageContext } from '../message_context.ts'
import { showAppSnackBar, type SnackBarOptions } from './snack_bar.tsx'

/**
 * Shows a notice that something the user wanted has failed, and why. `what` comes before the reason: "Save failed: ".
 */
export function tellFailure(c: Container, error: unknown, what = '', options?: SnackBarOptions) {
  showAppSnackBar(c, what + userMessageForError(error, c.read(messageContext)), options)
}

/**
 * Shows a notice that something was copied, or why that failed: a browser lets only the page in front copy. Resolves
 * with whether it was copied.
 */
export async function tellCopied(
  c: Container,
  copying: Promise<void>,
  notice: string,
  options?: SnackBarOptions,
): Promise<boolean> {
  try {
    await copying
  } catch (error) {
    tellFailure(c, error)
    return false
  }
  showAppSnackBar(c, notice, options)
  return true
}
