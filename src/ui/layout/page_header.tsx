import type { ReactNode } from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import { buttonTexts } from '../../core/translations/button_texts.ts'
import { FocusSurfaceButton } from '../controls/focus_surface_button.tsx'
import type { FocusNode } from '../focus/focus_tree.ts'
import { useFocusNode } from '../focus/react.tsx'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { useLayout } from '../theme/screen.ts'
import styles from './page_header.module.css'

export function PageHeader({
  title,
  overline,
  trailing,
  backNode,
  onBack,
}: {
  title: string
  /** A small line above the title. */
  overline?: ReactNode
  trailing?: ReactNode
  backNode?: FocusNode
  onBack: () => void
}) {
  const television = useLayout(isTvLayout)
  const node = useFocusNode('page.back', backNode)
  node.isWayOut = true
  return (
    <header className={styles.header}>
      <FocusSurfaceButton
        node={node}
        label={buttonTexts.back[useLanguage()]}
        onSelect={onBack}
        radius={12}
        className={styles.back}
      >
        <Icon name="back" size={television ? 26 : 20} mirrored />
      </FocusSurfaceButton>
      <div className={styles.texts}>
        {overline && <div className={styles.overline}>{overline}</div>}
        <h1 className={television ? styles.large : styles.title} dir="auto">
          {title}
        </h1>
      </div>
      {trailing}
    </header>
  )
}
