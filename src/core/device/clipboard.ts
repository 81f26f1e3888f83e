import { AppLogger } from '../log/logger.ts'

const clearAfterMs = 60_000

/** Copies a password or another secret, and removes it from the clipboard after a minute. */
export async function copySensitiveText(text: string) {
  await navigator.clipboard.writeText(text)
  setTimeout(() => {
    clearClipboard(text).catch((error: unknown) =>
      AppLogger.warn('a copied secret could not be taken off the clipboard', error),
    )
  }, clearAfterMs)
}

async function clearClipboard(copied: string) {
  // Browsers let a page use the clipboard only while it has the focus.
  if (!document.hasFocus()) {
    await new Promise((resolve) => window.addEventListener('focus', resolve, { once: true }))
  }
  // Without the permission, reading the clipboard would show the user a question.
  const { state } = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })
  if (state === 'granted' && (await navigator.clipboard.readText()) !== copied) return
  await navigator.clipboard.writeText('')
}
