import type { ReactNode } from 'react'
import { FocusSurfaceButton, type FocusSurfaceButtonProps } from '../controls/focus_surface_button.tsx'
import styles from './dialog_content.module.css'

/** Title, content and buttons of a dialog, as all dialogs have them. */
export function DialogContent({
  title,
  actions,
  children,
}: {
  title: string
  actions: ReactNode
  children: ReactNode
}) {
  return (
    <div className={styles.dialog}>
      <h2 className={styles.title}>{title}</h2>
      <div className={styles.body}>{children}</div>
      <div className={styles.actions}>{actions}</div>
    </div>
  )
}

/** The main one does what the dialog is for; a destructive one removes something. */
export function DialogButton({
  isMain = false,
  isDestructive = false,
  ...button
}: FocusSurfaceButtonProps & { isMain?: boolean; isDestructive?: boolean }) {
  const className = isDestructive ? styles.destructive : isMain ? styles.main : styles.button
  return <FocusSurfaceButton {...button} tone="clear" className={className} />
}
