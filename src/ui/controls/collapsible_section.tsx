import { useState, type ReactNode } from 'react'
import type { KeyHandler } from '../focus/keys.ts'
import { KeyRegion } from '../focus/react.tsx'
import { Icon } from '../icons/icon.tsx'
import { FocusSurfaceButton } from './focus_surface_button.tsx'
import styles from './collapsible_section.module.css'

/** A part of a form that most people leave alone: folded until its title is pressed. */
export function CollapsibleSection({
  title,
  onKey,
  children,
}: {
  title: string
  /** Gets the keys that the title doesn't use, while the section is folded. */
  onKey?: KeyHandler
  children: ReactNode
}) {
  const [isOpen, setOpen] = useState(false)
  return (
    <section>
      <KeyRegion onKey={(press) => !isOpen && onKey !== undefined && onKey(press)}>
        <FocusSurfaceButton
          label={title}
          tone="clear"
          className={styles.title}
          selected={isOpen}
          onSelect={() => setOpen(!isOpen)}
        >
          <Icon name="open" size={18} mirrored className={styles.caret} />
          <span>{title}</span>
        </FocusSurfaceButton>
      </KeyRegion>
      {isOpen && <div className={styles.content}>{children}</div>}
    </section>
  )
}
