import { portalHost } from '../../../core/network/portal_address.ts'
import { playlistsOnWebToldSetting } from '../../../core/settings/app_settings.ts'
import type { Container } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { creationMarks } from '../../catalogue/application/portal_marks.ts'
import { portalSync } from '../application/playlists_on_web.ts'

/** True for a playlist that only this device has, once the user knows of the portal. */
export const canSaveToPortal = (c: Container, playlist: Playlist) =>
  portalHost() !== null && c.read(playlistsOnWebToldSetting) && creationMarks(playlist, new Date()) !== null

export async function saveToPortal(c: Container, { id, name }: Playlist) {
  const outcome = await c.read(portalSync).savePlaylist(id)
  if (outcome) showAppSnackBar(c, texts(c.read(appLanguage))[outcome](portalHost()!, name), { durationMs: 4000 })
}

// In Arabic sentences, \u2066 and \u2069 keep the host left to right.
const texts = defineTexts({
  saved: {
    en: (host: string, name: string) => `${name} is saved on ${host}.`,
    fr: (host, name) => `${name} est enregistrée sur ${host}.`,
    es: (host, name) => `${name} está guardada en ${host}.`,
    ar: (host, name) => `تم حفظ ${name} على \u2066${host}\u2069.`,
  },
  noRoom: {
    en: (host: string, name: string) =>
      `${host} has no room for another playlist on this device. ${name} stays on this device only.`,
    fr: (host, name) =>
      `${host} n'a plus de place pour une autre playlist de cet appareil. ${name} reste sur cet appareil uniquement.`,
    es: (host, name) =>
      `${host} no tiene espacio para otra lista de este dispositivo. ${name} se queda solo en este dispositivo.`,
    ar: (host, name) =>
      `لا مكان على \u2066${host}\u2069 لقائمة تشغيل أخرى من هذا الجهاز. ستبقى ${name} على هذا الجهاز فقط.`,
  },
  refused: {
    en: (host: string, name: string) => `${host} couldn't save ${name}. It stays on this device only.`,
    fr: (host, name) => `${host} n'a pas pu enregistrer ${name}. Elle reste sur cet appareil uniquement.`,
    es: (host, name) => `${host} no pudo guardar ${name}. Se queda solo en este dispositivo.`,
    ar: (host, name) => `تعذّر على \u2066${host}\u2069 حفظ ${name}. ستبقى على هذا الجهاز فقط.`,
  },
  later: {
    en: (host: string, name: string) => `Couldn't save ${name} on ${host} right now. It will be tried again later.`,
    fr: (host, name) =>
      `Impossible d'enregistrer ${name} sur ${host} pour le moment. Un nouvel essai aura lieu plus tard.`,
    es: (host, name) => `No se pudo guardar ${name} en ${host} ahora mismo. Se volverá a intentar más tarde.`,
    ar: (host, name) => `تعذّر حفظ ${name} على \u2066${host}\u2069 الآن. ستُعاد المحاولة لاحقًا.`,
  },
})
