import { userMessageForError } from '../../../core/errors/user_messages.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { buttonTexts } from '../../../core/translations/button_texts.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { StatusPanel } from '../../../ui/controls/status_panel.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { readLiveListsAgain } from '../application/channel_lists.ts'

export function LiveErrorPanel({ error, ...action }: { error: unknown; node?: FocusNode; autofocus?: boolean }) {
  const c = useContainer()
  const context = useWatch(messageContext)
  const text = texts(context.language)
  return (
    <StatusPanel
      icon="warning"
      title={text.failed}
      message={userMessageForError(error, context)}
      action={{ label: text.retry, onSelect: () => readLiveListsAgain(c), ...action }}
    />
  )
}

const texts = defineTexts({
  ...buttonTexts,
  failed: { en: 'Something went wrong', fr: 'Un problème est survenu', es: 'Algo ha salido mal', ar: 'حدث خطأ ما' },
})
