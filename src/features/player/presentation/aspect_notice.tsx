import { useState } from 'react'
import { useWatch } from '../../../core/state/react.tsx'
import { defineTexts, inEveryLanguage } from '../../../core/translations/languages.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { paneController } from '../../playback/application/players.ts'
import { focusedPaneId } from '../application/split_view.ts'
import type { AspectMode } from '../../playback/player_engine.ts'
import styles from './aspect_notice.module.css'

/** Changes how the picture fills the screen, and names the new way for a moment. */
export function useAspectCycle() {
  const player = useWatch(paneController(useWatch(focusedPaneId)))
  const [shown, setShown] = useState<{ mode: AspectMode; number: number } | null>(null)
  const cycleAspect = () => {
    player
      .cycleAspect()
      .then((mode) => setShown((last) => ({ mode, number: (last?.number ?? 0) + 1 })))
      .catch(reportError)
  }
  const aspectNotice = shown && <AspectNotice key={shown.number} mode={shown.mode} onOver={() => setShown(null)} />
  return { cycleAspect, aspectNotice }
}

function AspectNotice({ mode, onOver }: { mode: AspectMode; onOver: () => void }) {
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
