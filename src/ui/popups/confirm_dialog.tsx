import { buttonTexts } from '../../core/translations/button_texts.ts'
import type { ReactNode } from 'react'
import { useLanguage } from '../language.ts'
import { DialogButton, DialogContent } from './dialog_content.tsx'
import { useClosePopup } from './popups.tsx'

/** Asks the user before something happens. Open this with `showAppDialog<boolean>`: only `true` is a yes. */
export function ConfirmDialog({
  title,
  message,
  yes,
  isDestructive = false,
}: {
  title: string
  message: ReactNode
  /** The label of the button that agrees, which says what will happen. */
  yes: string
  isDestructive?: boolean
}) {
  const close = useClosePopup<boolean>()
  const cancel = buttonTexts.cancel[useLanguage()]
  return (
    <DialogContent
      title={title}
      actions={
        <>
          <DialogButton label={cancel} autofocus onSelect={() => close(false)} />
          <DialogButton label={yes} isMain isDestructive={isDestructive} onSelect={() => close(true)} />
        </>
      }
    >
      {message}
    </DialogContent>
  )
}
