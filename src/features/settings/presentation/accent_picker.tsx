import type { CSSProperties } from 'react'
import { accentColorSetting, themeModeSetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts, numberFormatLocale } from '../../../core/translations/languages.ts'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { paletteForMode } from '../../../ui/theme/palette.ts'
import { accentColours, accentContrast, accentNames, contrastGrade, type AccentName } from './accent_colours.ts'
import { explainedRow, PaneContent, railZone } from './settings_rows.tsx'
import styles from './accent_picker.module.css'

export const accentZone = 'settings.appearance.accent'

const names = Object.keys(accentColours) as AccentName[]
const keyOf = (name: AccentName) => `accent.${accentColours[name].toString(16).padStart(8, '0')}`

/** Offers the accent colours. The pane beside the rows shows the focused one; a press makes it the program's. */
export function AccentPicker({ columns, above, below }: { columns: number; above: string; below: string }) {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  const accent = useWatch(accentColorSetting)
  const current = names.find((name) => accentColours[name] === accent)
  return (
    <div>
      <h2 className={styles.title}>{text.title}</h2>
      <p className={styles.hint}>{text.hint}</p>
      <FocusZoneRegion
        zoneId={accentZone}
        memoryKey={{ scope: 'settings', section: accentZone }}
        itemKeys={names.map(keyOf)}
        preferredKey={current && keyOf(current)}
        neighbours={{ start: railZone, above, below }}
        axis="horizontal"
        columns={columns < names.length ? columns : 1}
        onFocus={(key) => c.set(explainedRow, key)}
        className={styles.swatches}
        style={{ '--columns': columns } as CSSProperties}
      >
        {(zone) =>
          names.map((name) => (
            <PressableSurface
              key={name}
              node={zone.nodeFor(keyOf(name))}
              label={text.spoken(accentNames(language)[name])}
              selected={name === current}
              highlight="picture"
              focusScale={1.1}
              tvFocusScale={1.1}
              radius="50%"
              className={styles.swatch}
              style={{ '--colour': cssColour(accentColours[name]) } as CSSProperties}
              onSelect={() => {
                saveSettingWithNotice(c, accentColorSetting, accentColours[name]).catch(reportError)
              }}
            >
              {name === current && <Icon name="check" size={16} />}
            </PressableSurface>
          ))
        }
      </FocusZoneRegion>
      {names.map((name) => (
        <PaneContent key={name} rowKey={keyOf(name)}>
          <AccentDetail name={name} />
        </PaneContent>
      ))}
    </div>
  )
}

/** Shows how the program would look in the focused colour, and how well it could be read. */
function AccentDetail({ name }: { name: AccentName }) {
  const language = useLanguage()
  const text = texts(language)
  const mode = useWatch(themeModeSetting)
  const ratios = accentContrast(mode, accentColours[name])
  const digits = { minimumFractionDigits: 1, maximumFractionDigits: 1 }
  const format = new Intl.NumberFormat(numberFormatLocale(language), digits)
  return (
    <div
      className={styles.detail}
      style={{ '--colour': paletteForMode(mode, accentColours[name]).accent } as CSSProperties}
    >
      <h2 className={styles.title}>{accentNames(language)[name]}</h2>
      <div className={styles.preview}>
        <span className={styles.button}>{text.play}</span>
        <span className={styles.bar} />
      </div>
      {ratios.map((ratio, i) => (
        <p key={i} className={styles.rating}>
          {text.ratings[i]!(format.format(ratio)) + (contrastGrade(ratio) ?? text.belowAa)}
        </p>
      ))}
    </div>
  )
}

const cssColour = (argb: number) => `#${(argb & 0xffffff).toString(16).padStart(6, '0')}`

const texts = defineTexts({
  title: { en: 'Accent colour', fr: "Couleur d'accent", es: 'Color de acento', ar: 'لون التمييز' },
  hint: {
    en: 'Highlights, focus rings, and buttons use this colour.',
    fr: 'Les surbrillances, les contours de sélection et les boutons prennent cette couleur.',
    es: 'Los resaltados, los contornos de selección y los botones usan este color.',
    ar: 'تستخدم التمييزات وحلقات التحديد والأزرار هذا اللون.',
  },
  spoken: {
    en: (name: string) => `${name} accent`,
    fr: (name) => `Accent ${name}`,
    es: (name) => `Acento ${name}`,
    ar: (name) => `لون ${name}`,
  },
  ratings: {
    en: [
      (ratio: string) => `${ratio}:1 against the app background · `,
      (ratio: string) => `${ratio}:1 for button text on this colour · `,
    ],
    fr: [
      (ratio) => `${ratio}:1 sur le fond de l'app · `,
      (ratio) => `${ratio}:1 pour le texte des boutons de cette couleur · `,
    ],
    es: [
      (ratio) => `${ratio}:1 sobre el fondo de la app · `,
      (ratio) => `${ratio}:1 para el texto de los botones de este color · `,
    ],
    ar: [
      (ratio) => `\u2066${ratio}:1\u2069 مقابل خلفية التطبيق · `,
      (ratio) => `\u2066${ratio}:1\u2069 لنص الأزرار على هذا اللون · `,
    ],
  },
  belowAa: { en: 'Below AA', fr: 'Sous AA', es: 'Por debajo de AA', ar: 'أقل من AA' },
})
