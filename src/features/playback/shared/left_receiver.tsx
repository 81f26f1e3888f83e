import { useEffect } from 'react'
import type { Container } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { platform } from '../../../platform/services.ts'
import { useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { DialogButton, DialogContent } from '../../../ui/popups/dialog_content.tsx'
import { showAppDialog, useClosePopup } from '../../../ui/popups/popups.tsx'
import { leftReceiver } from '../application/casting.ts'
import { castTexts } from './cast_texts.ts'

/**
 * Whenever a receiver still plays what was sent there earlier, asks the user whether to stop it: it may take up the
 * connection that the provider then refuses to the player here. Returns the function that ends this.
 */
export function offerToStopReceiver(c: Container, navigator: Navigator): () => void {
  let isOffered = false
  const look = () => {
    const isLeft = c.read(leftReceiver) !== null
    if (isLeft && !isOffered) offer(c, navigator).catch(reportError)
    isOffered = isLeft
  }
  look()
  return c.listen(leftReceiver, look)
}

async function offer(c: Container, navigator: Navigator) {
  for (let session = c.read(leftReceiver); session; session = c.read(leftReceiver)) {
    const { location } = navigator
    const { name } = session.device
    await showAppDialog(navigator, () => <LeftReceiver name={name} />)
    // While the program starts, it may go on to another page, which closes the dialog before the user has answered. The
    // dialog is then opened again.
    if (navigator.location === location) return
  }
}

function LeftReceiver({ name }: { name: string }) {
  const c = useContainer()
  const close = useClosePopup()
  const text = castTexts(useLanguage())
  const session = useWatch(leftReceiver)
  useEffect(() => {
    if (!session) close()
  }, [session, close])
  const stop = () => void c.read(platform).casting.endSession().catch(reportError)
  return (
    <DialogContent
      title={text.stillPlays(name)}
      actions={
        <>
          <DialogButton label={text.letPlay} onSelect={() => close()} />
          <DialogButton label={text.stop} isMain autofocus onSelect={session?.isEnding ? undefined : stop} />
        </>
      }
    >
      {session?.isEnding ? text.stopping : text.wasSent}
    </DialogContent>
  )
}
