import { useLayoutEffect, useRef, type ReactNode } from 'react'
import styles from './action_row_or_column.module.css'

/**
 * Puts buttons side by side when all of them fit, sharing the spare width by their size; else one below the other, each
 * as wide as there is room.
 */
export function ActionRowOrColumn({ spacing, children }: { spacing: number; children: ReactNode }) {
  const group = useRef<HTMLDivElement>(null)
  // Arranges the buttons after each render, since their labels may have changed.
  useLayoutEffect(() => arrange(group.current!))
  useLayoutEffect(() => {
    const element = group.current!
    let width = element.clientWidth
    const sizes = new ResizeObserver(() => {
      if (element.clientWidth === width) return
      width = element.clientWidth
      arrange(element)
    })
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])
  return (
    <div ref={group} className={styles.group} style={{ gap: spacing }}>
      {children}
    </div>
  )
}

function arrange(group: HTMLElement) {
  const buttons = [...group.children] as HTMLElement[]
  delete group.dataset.stacked
  for (const button of buttons) button.style.flexGrow = ''
  const widths = buttons.map((button) => button.offsetWidth)
  if (group.scrollWidth > group.clientWidth) group.dataset.stacked = ''
  else if (buttons.length > 1) buttons.forEach((button, i) => (button.style.flexGrow = String(widths[i])))
}
