import type { ReactNode } from 'react'
import { FocusSurfaceButton, type FocusSurfaceButtonProps } from '../controls/focus_surface_button.tsx'
import styles from './dialog_content.module.css'

/** The title, content and buttons of a dialog. */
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

/** A button of a dialog. The main button does what the dialog is for; a destructive button removes something. */
export function DialogButton({
  isMain = false,
  isDestructive = false,
  ...button
}: FocusSurfaceButtonProps & { isMain?: boolean; isDestructive?: boolean }) {
  const className = isDestructive ? styles.destructive : isMain ? styles.main : styles.button
  return <FocusSurfaceButton {...button} tone="clear" className={className} />
}
