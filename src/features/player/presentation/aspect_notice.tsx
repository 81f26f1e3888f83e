import { defineTexts, inEveryLanguage } from '../../../core/translations/languages.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import type { AspectMode } from '../../playback/player_engine.ts'
import styles from './aspect_notice.module.css'

/** Names for a moment how the picture fills the screen now. */
export function AspectNotice({ mode, onOver }: { mode: AspectMode; onOver: () => void }) {
  const text = texts(useLanguage())
  return (
    <div className={styles.place}>
      <div className={styles.notice} role="status" onAnimationEnd={onOver}>
        <Icon name="aspect" className={styles.icon} />
        {text.aspect + text[mode]}
      </div>
    </div>
  )
}

const texts = defineTexts<Record<AspectMode | 'aspect', string>>({
  aspect: { en: 'Aspect: ', fr: "Format d'image : ", es: 'Relación de aspecto: ', ar: 'نسبة العرض: ' },
  fit: { en: 'Fit', fr: 'Ajuster', es: 'Ajustar', ar: 'احتواء' },
  fill: { en: 'Fill', fr: 'Remplir', es: 'Rellenar', ar: 'ملء' },
  '16x9': inEveryLanguage(() => '16:9'),
  '4x3': inEveryLanguage(() => '4:3'),
  stretch: { en: 'Stretch', fr: 'Étirer', es: 'Estirar', ar: 'تمديد' },
})
