import { userMessageForError } from '../../core/errors/user_messages.ts'
import type { Provider } from '../../core/state/container.ts'
import { useContainer, useWatch } from '../../core/state/react.tsx'
import { buttonTexts } from '../../core/translations/button_texts.ts'
import { defineTexts } from '../../core/translations/languages.ts'
import { messageContext } from '../message_context.ts'
import { StatusPanel } from './status_panel.tsx'

/** In the place of a list that can't be read; its button reads it again. */
export function FailedPanel({ error, source }: { error: unknown; source: Provider<unknown> }) {
  const c = useContainer()
  const context = useWatch(messageContext)
  const text = texts(context.language)
  return (
    <StatusPanel
      icon="warning"
      title={text.wentWrong}
      message={userMessageForError(error, context)}
      action={{ label: text.retry, autofocus: true, onSelect: () => c.invalidate(source) }}
    />
  )
}

const texts = defineTexts({
  ...buttonTexts,
  wentWrong: {
    en: 'Something went wrong',
    fr: 'Un problème est survenu',
    es: 'Algo ha salido mal',
    ar: 'حدث خطأ ما',
  },
})
