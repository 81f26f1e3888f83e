import { userMessageForError } from '../../core/errors/user_messages.ts'
import type { Container } from '../../core/state/container.ts'
import { useContainer, useWatch } from '../../core/state/react.tsx'
import { defineTexts } from '../../core/translations/languages.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import { messageContext } from '../message_context.ts'
import { StatusPanel } from './status_panel.tsx'

/** Shown in place of a list that couldn't be read, with a button that reads it again. */
export function FailedPanel({
  error,
  readAgain,
  tell = (message) => message,
  node,
  autofocus = !node,
}: {
  error: unknown
  readAgain: (c: Container) => void
  /** Makes the message from the reason for the failure. By default the message is the reason alone. */
  tell?: (message: string) => string
  /** The button's node, if a focus zone provides it. The zone then decides where the focus begins, not `autofocus`. */
  node?: FocusNode
  autofocus?: boolean
}) {
  const c = useContainer()
  const context = useWatch(messageContext)
  const text = texts(context.language)
  return (
    <StatusPanel
      icon="warning"
      title={text.wentWrong}
      message={tell(userMessageForError(error, context))}
      action={{ label: text.retry, node, autofocus, onSelect: () => readAgain(c) }}
    />
  )
}

const texts = defineTexts({
  wentWrong: {
    en: 'Something went wrong',
    fr: 'Un problème est survenu',
    es: 'Algo ha salido mal',
    ar: 'حدث خطأ ما',
  },
})
