import { splitViewQualitySetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { SettingsPickerRow } from './settings_rows.tsx'

/** Sets how sharp two channels side by side are. */
export function SplitViewQualityRow() {
  const c = useContainer()
  const text = texts(useLanguage())
  const value = useWatch(splitViewQualitySetting)
  return (
    <SettingsPickerRow
      icon="sideBySide"
      title={text.title}
      subtitle={text[`${value}Now`]}
      help={text.help}
      options={(['lowest', 'auto'] as const).map((option) => ({ value: option, label: text[option] }))}
      value={value}
      onChoose={(choice) => saveSettingWithNotice(c, splitViewQualitySetting, choice)}
    />
  )
}

const texts = defineTexts({
  title: {
    en: 'Split-view quality',
    fr: 'Qualité en vue partagée',
    es: 'Calidad en pantalla dividida',
    ar: 'جودة العرض المزدوج',
  },
  lowest: {
    en: 'Lowest (smoothest, default)',
    fr: 'La plus basse (la plus fluide, par défaut)',
    es: 'La más baja (la más fluida, predeterminada)',
    ar: 'الأدنى (الأكثر سلاسة، افتراضي)',
  },
  auto: {
    en: 'Auto (best each stream can do)',
    fr: 'Auto (le meilleur que chaque flux puisse offrir)',
    es: 'Auto (lo mejor que cada flujo pueda ofrecer)',
    ar: 'تلقائي (أفضل جودة ممكنة لكل بث)',
  },
  lowestNow: {
    en: 'Both streams are capped to the lowest quality so split-view stays smooth.',
    fr: 'Les deux flux sont limités à la qualité la plus basse pour que la vue partagée reste fluide.',
    es: 'Ambos flujos se limitan a la calidad más baja para que la pantalla dividida siga fluida.',
    ar: 'يقتصر البثّان على أدنى جودة ليبقى العرض المزدوج سلسًا.',
  },
  autoNow: {
    en: 'Each stream in split-view picks its own best quality — may drop frames on weaker devices.',
    fr: 'Chaque flux de la vue partagée choisit sa meilleure qualité — des images peuvent sauter sur les appareils modestes.',
    es: 'Cada flujo de la pantalla dividida elige su mejor calidad — puede perder fotogramas en dispositivos modestos.',
    ar: 'يختار كل بث في العرض المزدوج أفضل جودة له — قد تُفقد إطارات على الأجهزة الأضعف.',
  },
  help: {
    en: 'Picture quality for each side of a split screen. Lowest is easiest on the box.',
    fr: "Qualité d'image de chaque côté d'un écran partagé. La plus basse ménage le boîtier.",
    es: 'Calidad de imagen de cada lado de la pantalla dividida. La más baja exige menos al dispositivo.',
    ar: 'جودة الصورة لكل جانب من الشاشة المقسومة. الأدنى هي الأخف على الجهاز.',
  },
})
