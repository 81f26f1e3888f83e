import { userMessageForError } from '../../core/errors/user_messages.ts'
import type { Container } from '../../core/state/container.ts'
import { useContainer, useWatch } from '../../core/state/react.tsx'
import { defineTexts } from '../../core/translations/languages.ts'
import type { FocusNode } from '../focus/focus_tree.ts'
import { messageContext } from '../message_context.ts'
import { StatusPanel } from './status_panel.tsx'

/** In the place of a list that can't be read. */
export function FailedPanel({
  error,
  readAgain,
  tell = (message) => message,
  node,
  autofocus = !node,
}: {
  error: unknown
  readAgain: (c: Container) => void
  /** Puts the reason into a sentence. */
  tell?: (message: string) => string
  /** Of a zone, which has its own way to begin. */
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
