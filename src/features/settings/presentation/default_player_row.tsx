import { defaultPlayerSetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { externalPlayerNames } from '../../playback/shared/external_player.tsx'
import type { PickerOption } from '../../../ui/popups/option_picker.tsx'
import { SettingsPickerRow } from './settings_rows.tsx'

/** Which program plays the channels that the user opens. */
export function DefaultPlayerRow() {
  const c = useContainer()
  const text = texts(useLanguage())
  const value = useWatch(defaultPlayerSetting)
  const isOther = value !== 'internal' && value !== 'alwaysAsk'
  const options: PickerOption<typeof value>[] = [
    { value: 'internal', label: text.internal, description: text.internalHint },
    { value: 'alwaysAsk', label: text.alwaysAsk, description: text.alwaysAskHint },
    { value: 'vlc', label: externalPlayerNames.vlc, description: text.vlcHint },
    { value: 'mxFree', label: externalPlayerNames.mxFree, description: text.mxFreeHint },
    { value: 'mxPro', label: externalPlayerNames.mxPro, description: text.mxProHint },
  ]
  return (
    <SettingsPickerRow
      icon="otherPlayer"
      title={text.title}
      subtitle={isOther ? text.external(externalPlayerNames[value]) : text[`${value}Now`]}
      help={text.help}
      options={options}
      value={value}
      onChoose={(choice) => saveSettingWithNotice(c, defaultPlayerSetting, choice)}
    />
  )
}

const texts = defineTexts({
  title: {
    en: 'Default player',
    fr: 'Lecteur par défaut',
    es: 'Reproductor predeterminado',
    ar: 'المشغّل الافتراضي',
  },
  help: {
    en: "Which player opens a stream: this app's own, another app on the TV, or ask each time.",
    fr: "Le lecteur qui ouvre un flux : celui de l'app, une autre app de la TV, ou demander à chaque fois.",
    es: 'Qué reproductor abre una emisión: el de esta app, otra app de la TV, o preguntar cada vez.',
    ar: 'أي مشغّل يفتح البث: مشغّل هذا التطبيق، أو تطبيق آخر على التلفزيون، أو السؤال في كل مرة.',
  },
  internal: { en: 'Internal player', fr: 'Lecteur interne', es: 'Reproductor interno', ar: 'المشغّل الداخلي' },
  internalHint: {
    en: 'Built in, with all features',
    fr: 'Intégré, avec toutes les fonctions',
    es: 'Integrado, con todas las funciones',
    ar: 'مدمج، مع جميع الميزات',
  },
  internalNow: {
    en: 'Internal player (full features)',
    fr: 'Lecteur interne (toutes les fonctions)',
    es: 'Reproductor interno (todas las funciones)',
    ar: 'المشغّل الداخلي (جميع الميزات)',
  },
  alwaysAsk: { en: 'Always ask', fr: 'Toujours demander', es: 'Preguntar siempre', ar: 'السؤال دائمًا' },
  alwaysAskHint: {
    en: 'Show the picker every time you start a stream',
    fr: 'Afficher le sélecteur à chaque lancement de flux',
    es: 'Mostrar el selector cada vez que inicias una emisión',
    ar: 'إظهار أداة الاختيار في كل مرة تبدأ فيها بثًا',
  },
  alwaysAskNow: {
    en: 'Always ask — picker every play',
    fr: 'Toujours demander — sélecteur à chaque lecture',
    es: 'Preguntar siempre — selector en cada reproducción',
    ar: 'السؤال دائمًا — أداة الاختيار عند كل تشغيل',
  },
  external: {
    en: (player: string) => `External: ${player}`,
    fr: (player) => `Externe : ${player}`,
    es: (player) => `Externo: ${player}`,
    ar: (player) => `خارجي: ${player}`,
  },
  vlcHint: {
    en: 'org.videolan.vlc — works on TV + phone',
    fr: 'org.videolan.vlc — fonctionne sur TV + téléphone',
    es: 'org.videolan.vlc — funciona en TV + teléfono',
    ar: 'org.videolan.vlc — يعمل على التلفزيون والهاتف',
  },
  mxFreeHint: {
    en: 'com.mxtech.videoplayer.ad — phone-friendly',
    fr: 'com.mxtech.videoplayer.ad — adapté au téléphone',
    es: 'com.mxtech.videoplayer.ad — ideal para teléfono',
    ar: 'com.mxtech.videoplayer.ad — مناسب للهاتف',
  },
  mxProHint: {
    en: 'com.mxtech.videoplayer.pro — paid, no ads',
    fr: 'com.mxtech.videoplayer.pro — payant, sans pub',
    es: 'com.mxtech.videoplayer.pro — de pago, sin anuncios',
    ar: 'com.mxtech.videoplayer.pro — مدفوع، بلا إعلانات',
  },
})
