import { useEffect } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import {
  changingLevel,
  outputLevels,
  screenBrightness,
  type OutputLevel,
} from '../../playback/application/device_output.ts'
import styles from './output_levels.module.css'

/** Shows the volume or brightness while a finger changes it. */
export function OutputLevelCard() {
  const changing = useWatch(changingLevel)
  return changing && <Card kind={changing} />
}

function Card({ kind }: { kind: OutputLevel }) {
  const text = texts(useLanguage())
  const level = useWatch(outputLevels[kind].value)
  return (
    <div className={styles.place}>
      <div className={styles.card}>
        <Icon name={kind === 'volume' ? 'sound' : 'brightness'} size={20} />
        {text[kind]}
        <div className={styles.track}>
          <div className={styles.level} style={{ inlineSize: `${level * 100}%` }} />
        </div>
      </div>
    </div>
  )
}

/** Dims the page with a dark layer. When the page is left, the brightness is full again. */
export function Darkness() {
  const c = useContainer()
  const brightness = useWatch(screenBrightness)
  useEffect(() => () => c.set(screenBrightness, 1), [c])
  // Even at the lowest brightness a tenth of the light remains, so that the user sees how to undo it.
  return brightness < 1 && <div className={styles.darkness} style={{ opacity: 0.9 * (1 - brightness) }} />
}

const texts = defineTexts<Record<OutputLevel, string>>({
  volume: { en: 'Volume', fr: 'Volume', es: 'Volumen', ar: 'مستوى الصوت' },
  brightness: { en: 'Brightness', fr: 'Luminosité', es: 'Brillo', ar: 'سطوع الشاشة' },
})
