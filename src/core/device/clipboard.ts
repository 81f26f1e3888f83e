import { AppLogger } from '../log/logger.ts'

const clearAfterMs = 60_000
/** How long the browser may take to report the page's own copy as a change of the clipboard. */
const ownChangeMs = 3000

/** Copies a password or another secret, and removes it from the clipboard after a minute. */
export async function copySensitiveText(text: string) {
  const { clipboard } = navigator
  await clipboard.writeText(text)
  let isReplaced = false
  setTimeout(() => {
    clipboard.addEventListener('clipboardchange', () => (isReplaced = true), { once: true })
  }, ownChangeMs)
  setTimeout(() => {
    clearClipboard(text, () => isReplaced).catch((error: unknown) =>
      AppLogger.warn('a copied secret could not be taken off the clipboard', error),
    )
  }, clearAfterMs)
}

async function clearClipboard(copied: string, isReplaced: () => boolean) {
  // Browsers let a page use the clipboard only while it has the focus.
  if (!document.hasFocus()) await nextEvent('focus')
  const { state } = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })
  if (state === 'granted') {
    if ((await navigator.clipboard.readText()) !== copied) return
  } else {
    // Without the permission, reading the clipboard would show the user a question. So would writing to it, except soon
    // after a key or touch.
    while (!navigator.userActivation.isActive) await nextEvent('keydown', 'pointerup')
    if (isReplaced()) return
  }
  await navigator.clipboard.writeText('')
}

function nextEvent(...types: string[]): Promise<Event> {
  return new Promise((resolve) => {
    for (const type of types) window.addEventListener(type, resolve, { once: true, capture: true })
  })
}
