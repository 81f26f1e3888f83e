import { userMessageForError } from '../../core/errors/user_messages.ts'
import type { Container } from '../../core/state/container.ts'
import { messageContext } from '../message_context.ts'
import { showAppSnackBar } from './snack_bar.tsx'

/** What the user wanted could not be done or kept. */
export function tellFailure(c: Container, error: unknown) {
  showAppSnackBar(c, userMessageForError(error, c.read(messageContext)))
}
