import { defineTexts } from '../../core/translations/languages.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import { ActionButtonFace } from './action_button_face.tsx'
import { PressableSurface } from './pressable_surface.tsx'
import styles from './primary_action_button.module.css'

/** The large button that leads to the next step, on a page that fills the screen. */
export function PrimaryActionButton({
  label,
  onSelect,
  autofocus,
}: {
  label: string
  onSelect: () => void
  autofocus?: boolean
}) {
  return <LargeButton label={label} text={label} onSelect={onSelect} icon="forward" autofocus={autofocus} />
}

/** The "Skip" button in the corner of a page. */
export function SkipActionButton({ onSelect }: { onSelect: () => void }) {
  const text = texts(useLanguage())
  return <LargeButton label={text.skipThisStep} text={text.skip} onSelect={onSelect} icon="skip" />
}

function LargeButton({
  label,
  text,
  onSelect,
  icon,
  autofocus,
}: {
  label: string
  text: string
  onSelect: () => void
  icon: IconName
  autofocus?: boolean
}) {
  const { actionGlyphSize } = useLayoutMetrics()
  return (
    <PressableSurface
      highlight="own"
      label={label}
      onSelect={onSelect}
      autofocus={autofocus}
      radius={6}
      className={styles.surface}
    >
      <ActionButtonFace
        label={text}
        trailing={<Icon name={icon} size={actionGlyphSize} mirrored />}
        className={styles.face}
      />
    </PressableSurface>
  )
}

const texts = defineTexts({
  skip: { en: 'Skip', fr: 'Passer', es: 'Omitir', ar: 'تخطّي' },
  skipThisStep: { en: 'Skip this step', fr: 'Passer cette étape', es: 'Omitir este paso', ar: 'تخطّي هذه الخطوة' },
})
