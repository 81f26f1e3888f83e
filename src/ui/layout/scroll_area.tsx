import type { ReactNode } from 'react'
import styles from './scroll_area.module.css'

/** Content that may be higher than its place: a page of settings, a form, a text. */
export const ScrollArea = ({ children }: { children: ReactNode }) => <div className={styles.area}>{children}</div>
