import { portalKeySetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { buttonTexts } from '../../../core/translations/button_texts.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { openPortalKeyActions, portalKeyChange } from '../../portal/shared/portal_key.tsx'
import { SettingRow } from './settings_rows.tsx'

/** Shows the key that signs users in to their playlists on the web, and offers to copy or change it. */
export function PortalAccessRow({ site }: { site: string }) {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const key = useWatch(portalKeySetting)
  const change = useWatch(portalKeyChange)
  if (key === null) return <SettingRow icon="pin" title={text.portalAccess} subtitle={text.noKey} />
  return (
    <SettingRow
      icon="pin"
      title={text.portalAccess}
      subtitle={change ? `${text.changing} · ${buttonTexts.cancel[language]}` : text.key + key}
      note={text.signIn(`${site.replace(/^https?:\/\//, '')}/portal`)}
      help={text.help}
      current={key}
      trailing={change && <SpinningIcon name="working" size={18} />}
      cancels={change !== null}
      onSelect={() => {
        if (change) change.abort()
        else openPortalKeyActions(c, navigator, key).catch(reportError)
      }}
    />
  )
}

const texts = defineTexts({
  changing: {
    en: 'Asking for a new key…',
    fr: "Demande d'une nouvelle clé…",
    es: 'Pidiendo una clave nueva…',
    ar: 'جارٍ طلب مفتاح جديد…',
  },
  key: { en: 'Key ', fr: 'Clé ', es: 'Clave ', ar: 'المفتاح ' },
  signIn: {
    en: (address: string) => `Sign in at ${address} with this key and your device ID to manage your playlists.`,
    fr: (address) => `Connecte-toi sur ${address} avec cette clé et l'ID de ton appareil pour gérer tes playlists.`,
    es: (address) => `Inicia sesión en ${address} con esta clave y el ID de tu dispositivo para gestionar tus listas.`,
    // The address is kept left to right inside the sentence.
    ar: (address) => `سجّل الدخول في \u2066${address}\u2069 بهذا المفتاح ومعرّف جهازك لإدارة قوائم تشغيلك.`,
  },
  help: {
    en: 'The 6-digit key for signing in to the web portal.',
    fr: 'La clé à 6 chiffres pour se connecter au portail web.',
    es: 'La clave de 6 dígitos para iniciar sesión en el portal web.',
    ar: 'المفتاح المكوّن من 6 أرقام لتسجيل الدخول إلى بوابة الويب.',
  },
  noKey: {
    en: 'No key on this device. Ask your reseller for one.',
    fr: 'Aucune clé sur cet appareil. Demandes-en une à ton revendeur.',
    es: 'No hay clave en este dispositivo. Pide una a tu revendedor.',
    ar: 'لا يوجد مفتاح على هذا الجهاز. اطلب واحدًا من الموزّع.',
  },
})
