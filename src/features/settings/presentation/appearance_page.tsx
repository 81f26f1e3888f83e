import type { DevicePerfTier } from '../../../core/device/perf_tier.ts'
import {
  ambientBackdropSetting,
  reduceAnimationsSetting,
  themeModeSetting,
  type ThemeMode,
} from '../../../core/settings/app_settings.ts'
import { valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { isBackdropPaused } from '../../../platform/ambient_backdrop_tier.ts'
import { devicePerfTier } from '../../../platform/device_perf_tier.ts'
import { useLanguage } from '../../../ui/language.ts'
import type { PickerOption } from '../../../ui/popups/option_picker.tsx'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { accentZone, AccentPicker } from './accent_picker.tsx'
import { sectionZone, SettingsPickerRow, SettingsRows, SettingsSwitchRow } from './settings_rows.tsx'
import styles from './appearance_page.module.css'

const rowsZone = sectionZone('appearance')
const motionZone = 'settings.appearance.toggles'
const themes: readonly ThemeMode[] = ['appleDark', 'dark', 'amoled', 'light']

export function AppearancePage({ swatchColumns }: { swatchColumns: number }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const theme = useWatch(themeModeSetting)
  const backdrop = useWatch(ambientBackdropSetting)
  const isPaused = useWatch(isBackdropPaused)
  const tier = valueOr(useWatch(devicePerfTier), null)
  const themeOptions: PickerOption<ThemeMode>[] = themes.map((value) => ({ value, ...text.themes[value] }))
  const backdropOptions: PickerOption<typeof backdrop>[] = [
    { value: 'auto', label: text.auto, description: tier ? text.detected[tier] : text.detecting },
    { value: 'on', label: text.on, description: text.backdropOn },
    { value: 'off', label: text.off, description: text.backdropOff },
  ]
  const describe = <Value,>(options: readonly PickerOption<Value>[], value: Value) =>
    options.find((option) => option.value === value)?.description
  return (
    <div className={styles.page}>
      <SettingsRows
        zoneId={rowsZone}
        neighbours={{ below: accentZone }}
        rows={{
          'appearance.theme': (
            <SettingsPickerRow
              icon="appearance"
              title={text.theme}
              subtitle={describe(themeOptions, theme)}
              options={themeOptions}
              value={theme}
              choosesBeside
              onChoose={(value) => saveSettingWithNotice(c, themeModeSetting, value)}
            />
          ),
          'appearance.backdrop': (
            <SettingsPickerRow
              icon="picture"
              title={text.backdrop}
              subtitle={isPaused ? text.paused : describe(backdropOptions, backdrop)}
              options={backdropOptions}
              value={backdrop}
              choosesBeside
              onChoose={(value) => saveSettingWithNotice(c, ambientBackdropSetting, value)}
            />
          ),
        }}
      />
      <AccentPicker columns={swatchColumns} above={rowsZone} below={motionZone} />
      <SettingsRows
        zoneId={motionZone}
        neighbours={{ above: accentZone }}
        rows={{
          'appearance.reduceMotion': (
            <SettingsSwitchRow
              icon="motion"
              title={text.calm}
              states={[text.calmOn, text.calmOff]}
              setting={reduceAnimationsSetting}
              value={useWatch(reduceAnimationsSetting)}
            />
          ),
        }}
      />
    </div>
  )
}

const texts = defineTexts({
  theme: { en: 'Theme', fr: 'Thème', es: 'Tema', ar: 'السمة' },
  themes: {
    en: {
      appleDark: { label: 'Apple Dark', description: 'Refined dark surface — the default.' },
      dark: { label: 'Dark', description: 'Soft dark — slightly warmer surfaces.' },
      amoled: { label: 'AMOLED', description: 'Pure black for OLED screens — saves power.' },
      light: { label: 'Light', description: 'Carefully tuned light surface.' },
    },
    fr: {
      appleDark: { label: 'Sombre Apple', description: 'Surface sombre raffinée, par défaut.' },
      dark: { label: 'Sombre', description: 'Sombre doux, surfaces un peu plus chaudes.' },
      amoled: { label: 'AMOLED', description: "Noir pur pour les écrans OLED, économise l'énergie." },
      light: { label: 'Clair', description: 'Surface claire réglée avec soin.' },
    },
    es: {
      appleDark: { label: 'Oscuro Apple', description: 'Superficie oscura refinada; la predeterminada.' },
      dark: { label: 'Oscuro', description: 'Oscuro suave, superficies algo más cálidas.' },
      amoled: { label: 'AMOLED', description: 'Negro puro para pantallas OLED; ahorra energía.' },
      light: { label: 'Claro', description: 'Superficie clara ajustada con cuidado.' },
    },
    ar: {
      appleDark: { label: 'Apple Dark', description: 'سطح داكن أنيق، وهو الافتراضي.' },
      dark: { label: 'داكن', description: 'داكن ناعم بأسطح أدفأ قليلًا.' },
      amoled: { label: 'AMOLED', description: 'أسود خالص لشاشات OLED يوفر الطاقة.' },
      light: { label: 'فاتح', description: 'سطح فاتح مضبوط بعناية.' },
    },
  } satisfies Record<string, Record<ThemeMode, { label: string; description: string }>>,
  backdrop: { en: 'Ambient backdrop', fr: "Fond d'ambiance", es: 'Fondo ambiental', ar: 'الخلفية المحيطة' },
  paused: {
    en: 'Paused while casting',
    fr: 'En pause pendant la diffusion',
    es: 'En pausa mientras se transmite',
    ar: 'متوقفة مؤقتًا أثناء البث',
  },
  auto: { en: 'Auto', fr: 'Auto', es: 'Auto', ar: 'تلقائي' },
  detecting: {
    en: 'Detecting device capability…',
    fr: "Détection des capacités de l'appareil…",
    es: 'Detectando la capacidad del dispositivo…',
    ar: 'جارٍ اكتشاف قدرة الجهاز…',
  },
  detected: {
    en: {
      high: 'Detected high — full quality.',
      medium: 'Detected medium — calmer cadence.',
      low: 'Detected low — gradient wash only.',
    },
    fr: {
      high: 'Détecté : élevé — pleine qualité.',
      medium: 'Détecté : moyen — rythme plus calme.',
      low: 'Détecté : faible — simple dégradé.',
    },
    es: {
      high: 'Detectado: alto — calidad completa.',
      medium: 'Detectado: medio — ritmo más tranquilo.',
      low: 'Detectado: bajo — solo un degradado.',
    },
    ar: {
      high: 'تم اكتشاف: عالٍ — جودة كاملة.',
      medium: 'تم اكتشاف: متوسط — إيقاع أهدأ.',
      low: 'تم اكتشاف: منخفض — تدرج لوني فقط.',
    },
  } satisfies Record<string, Record<DevicePerfTier, string>>,
  backdropOn: {
    en: 'Force the full atmosphere — best on capable GPUs.',
    fr: "Impose toute l'ambiance : idéal avec un bon GPU.",
    es: 'Fuerza toda la atmósfera: mejor con una GPU capaz.',
    ar: 'فرض الأجواء الكاملة، والأفضل مع معالج رسوميات قوي.',
  },
  backdropOff: {
    en: 'Replace with a calm gradient wash — saves GPU on weak devices.',
    fr: 'Remplace par un dégradé calme : soulage le GPU des appareils modestes.',
    es: 'Lo sustituye por un degradado tranquilo: alivia la GPU en dispositivos modestos.',
    ar: 'استبدالها بتدرج لوني هادئ يخفف العبء عن الأجهزة الضعيفة.',
  },
  calm: {
    en: 'Reduce home animations',
    fr: "Réduire les animations de l'accueil",
    es: 'Reducir las animaciones del inicio',
    ar: 'تقليل حركة الشاشة الرئيسية',
  },
  calmOn: {
    en: 'On — home page motion is calmed',
    fr: "Activé — l'accueil bouge moins",
    es: 'Activado — el inicio se mueve menos',
    ar: 'مفعّل — حركة الشاشة الرئيسية أهدأ',
  },
  calmOff: {
    en: 'Off — home shows the full atmosphere and effects',
    fr: "Désactivé — l'accueil montre toute l'ambiance et ses effets",
    es: 'Desactivado — el inicio muestra toda la atmósfera y sus efectos',
    ar: 'معطّل — تعرض الشاشة الرئيسية الأجواء والمؤثرات كاملة',
  },
})
