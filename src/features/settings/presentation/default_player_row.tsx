import { defaultPlayerSetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import type { PickerOption } from '../../../ui/popups/option_picker.tsx'
import { SettingsPickerRow } from './settings_rows.tsx'

/** Sets which program plays the channels that the user opens. */
export function DefaultPlayerRow() {
  const c = useContainer()
  const text = texts(useLanguage())
  const value = useWatch(defaultPlayerSetting)
  const options: PickerOption<typeof value>[] = [
    { value: 'internal', label: text.internal, description: text.internalHint },
    { value: 'alwaysAsk', label: text.alwaysAsk, description: text.alwaysAskHint },
    { value: 'vlc', label: 'VLC', description: text.vlcHint },
  ]
  return (
    <SettingsPickerRow
      icon="otherPlayer"
      title={text.title}
      subtitle={text[`${value}Now`]}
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
  vlcNow: { en: 'External: VLC', fr: 'Externe : VLC', es: 'Externo: VLC', ar: 'خارجي: VLC' },
  vlcHint: {
    en: 'If it is installed on this device',
    fr: "S'il est installé sur cet appareil",
    es: 'Si está instalado en este dispositivo',
    ar: 'إذا كان مثبّتًا على هذا الجهاز',
  },
})
