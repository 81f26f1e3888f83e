import { useEffect } from 'react'
import { portalApiAddress, portalHost } from '../../../core/network/portal_address.ts'
import type { Container } from '../../../core/state/container.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { followWorker } from '../../../core/state/sources.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import type { PlaylistOutboxEntry } from '../application/playlist_outbox.ts'
import { portalSync } from '../application/playlists_on_web.ts'

/** While the screen is there, tells of changes that the portal didn't take. */
export function useRefusalNotices() {
  useSent(tellRefusals)
}

/** Tells of playlists that are gone because they were deleted on the web, wherever the user is. */
export function RemovedPlaylistNotices() {
  useSent(tellRemoved)
  return null
}

function useSent(tell: (c: Container, entries: readonly PlaylistOutboxEntry[]) => void) {
  const c = useContainer()
  useEffect(() => {
    if (portalApiAddress() === null) return
    const stops: (() => void)[] = []
    followWorker(
      { onDispose: (stop) => stops.push(stop) },
      (signal) => c.read(portalSync).watchSent((entries) => tell(c, entries), signal),
      () => {},
    )
    return () => stops.forEach((stop) => stop())
  }, [c, tell])
}

function tellRefusals(c: Container, entries: readonly PlaylistOutboxEntry[]) {
  const text = texts(c.read(appLanguage))
  const host = portalHost()!
  const durationMs = 4000
  for (const { name, outcome } of entries) {
    if (outcome === 'refusedLocked') showAppSnackBar(c, text.locked(host), { durationMs })
    else if (outcome === 'keptOnThisDevice') showAppSnackBar(c, text.keptHere(host, name), { durationMs })
  }
}

function tellRemoved(c: Container, entries: readonly PlaylistOutboxEntry[]) {
  const names = entries.flatMap(({ name, outcome }) => (outcome === 'removedOnServer' ? [name] : []))
  if (names.length === 0) return
  showAppSnackBar(c, texts(c.read(appLanguage)).removed(portalHost()!, names.join(', ')), { durationMs: 6000 })
}

// In Arabic sentences, \u2066 and \u2069 keep the host left to right.
const texts = defineTexts({
  locked: {
    en: (host: string) => `This playlist is locked. Change it on ${host} with its PIN.`,
    fr: (host) => `Cette playlist est verrouillée. Modifie-la sur ${host} avec son code PIN.`,
    es: (host) => `Esta lista está bloqueada. Cámbiala en ${host} con su PIN.`,
    ar: (host) => `قائمة التشغيل هذه مقفلة. غيّرها على \u2066${host}\u2069 باستخدام رمز PIN.`,
  },
  keptHere: {
    en: (host: string, name: string) => `${host} couldn't save the change to ${name}. It's kept on this device only.`,
    fr: (host, name) =>
      `${host} n'a pas pu enregistrer la modification de ${name}. Elle reste sur cet appareil uniquement.`,
    es: (host, name) => `${host} no pudo guardar el cambio en ${name}. Se queda solo en este dispositivo.`,
    ar: (host, name) => `تعذّر على \u2066${host}\u2069 حفظ التغيير على ${name}. سيبقى على هذا الجهاز فقط.`,
  },
  removed: {
    en: (host: string, names: string) => `Deleted on ${host}, and so gone from this device: ${names}`,
    fr: (host, names) => `Supprimé sur ${host}, et donc de cet appareil : ${names}`,
    es: (host, names) => `Eliminado en ${host} y, por tanto, de este dispositivo: ${names}`,
    ar: (host, names) => `حُذف من \u2066${host}\u2069، ولذلك من هذا الجهاز أيضًا: ${names}`,
  },
})
