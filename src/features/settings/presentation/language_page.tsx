/*
 * Lets the user pick the app's language or leave the choice to the system. The picker shows the
 * stored setting, where null stands for the system's language, and saving a choice updates the
 * setting that the row watches. The page's own texts come from `useLanguage` instead, because a
 * null setting names no language to write them in.
 */
import { appLanguageSetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import type { PickerOption } from '../../../ui/popups/option_picker.tsx'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { sectionZone, SettingsPickerRow, SettingsRows } from './settings_rows.tsx'

/** The languages by their own names, in the same order whatever language the interface has. */
const languages: readonly PickerOption<Language>[] = [
  { value: 'en', label: 'English' },
  { value: 'es', label: 'Español' },
  { value: 'fr', label: 'Français' },
  { value: 'ar', label: 'العربية' },
]

/**
 * Puts the system option ahead of the fixed list. Its null is a real value of the picker, hence
 * the explicit type argument, and must not be treated as "nothing chosen". Only this option's
 * label is translated, so users can find their own language even in an interface they can't read.
 */
export function LanguagePage() {
  const c = useContainer()
  const text = texts(useLanguage())
  return (
    <SettingsRows
      zoneId={sectionZone('language')}
      rows={{
        'language.app': (
          <SettingsPickerRow<Language | null>
            icon="language"
            title={text.title}
            help={text.help}
            options={[{ value: null, label: text.system, description: text.systemHint }, ...languages]}
            value={useWatch(appLanguageSetting)}
            onChoose={(language) => saveSettingWithNotice(c, appLanguageSetting, language)}
          />
        ),
      }}
    />
  )
}

const texts = defineTexts({
  title: { en: 'App language', fr: "Langue de l'app", es: 'Idioma de la app', ar: 'لغة التطبيق' },
  help: {
    en: 'The language the app speaks. System follows whatever the TV itself is set to.',
    fr: "La langue que parle l'app. Système suit le réglage de la TV elle-même.",
    es: 'El idioma que habla la app. Sistema sigue el que tenga la propia TV.',
    ar: 'اللغة التي يتحدث بها التطبيق. «النظام» يتبع إعداد التلفزيون نفسه.',
  },
  system: { en: 'System', fr: 'Système', es: 'Sistema', ar: 'النظام' },
  systemHint: {
    en: "Follow your device's language",
    fr: 'Suivre la langue de ton appareil',
    es: 'Seguir el idioma de tu dispositivo',
    ar: 'اتباع لغة جهازك',
  },
})
