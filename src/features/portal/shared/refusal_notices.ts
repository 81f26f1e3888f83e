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
  const c = useContainer()
  useEffect(() => {
    if (portalApiAddress() === null) return
    const stops: (() => void)[] = []
    followWorker(
      { onDispose: (stop) => stops.push(stop) },
      (signal) => c.read(portalSync).watchSent((entries) => entries.forEach((entry) => tellRefusal(c, entry)), signal),
      () => {},
    )
    return () => stops.forEach((stop) => stop())
  }, [c])
}

function tellRefusal(c: Container, { name, outcome }: PlaylistOutboxEntry) {
  const text = texts(c.read(appLanguage))
  const host = portalHost()!
  const durationMs = 4000
  if (outcome === 'refusedLocked') showAppSnackBar(c, text.locked(host), { durationMs })
  else if (outcome === 'keptOnThisDevice') showAppSnackBar(c, text.keptHere(host, name), { durationMs })
}

// Arabic sentences keep the host left to right.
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
})
