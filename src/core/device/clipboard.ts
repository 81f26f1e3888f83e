import { AppLogger } from '../log/logger.ts'

const clearAfterMs = 60_000

/** Copies a password or the like, and takes it off the clipboard after a minute. */
export async function copySensitiveText(text: string) {
  await navigator.clipboard.writeText(text)
  setTimeout(() => {
    clearClipboard(text).catch((error: unknown) =>
      AppLogger.warn('a copied secret could not be taken off the clipboard', error),
    )
  }, clearAfterMs)
}

async function clearClipboard(copied: string) {
  // Browsers let only the focused page at the clipboard.
  if (!document.hasFocus()) {
    await new Promise((resolve) => window.addEventListener('focus', resolve, { once: true }))
  }
  // Reading without the permission would ask the user for it.
  const { state } = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })
  if (state === 'granted' && (await navigator.clipboard.readText()) !== copied) return
  await navigator.clipboard.writeText('')
}
