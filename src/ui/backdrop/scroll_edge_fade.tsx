import { useEffect, useRef, type ReactNode } from 'react'
import styles from './scroll_edge_fade.module.css'

/** Lets the list in it fade into the background at the bottom for as long as there is more below. */
export function ScrollEdgeFade({ children }: { children: ReactNode }) {
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = frame.current!
    const list = scrollerIn(element)
    if (!list) return
    const update = () => {
      element.toggleAttribute('data-more', list.scrollHeight - list.clientHeight - list.scrollTop > 0.5)
    }
    // The list's own size, and that of what it holds.
    const sizes = new ResizeObserver(update)
    sizes.observe(list)
    for (const content of list.children) sizes.observe(content)
    list.addEventListener('scroll', update, { passive: true })
    return () => {
      sizes.disconnect()
      list.removeEventListener('scroll', update)
    }
  }, [])
  return (
    <div ref={frame} className={styles.frame}>
      {children}
      <div className={styles.strip} />
    </div>
  )
}

/** The list may stand in a focus zone or another wrapper. */
function scrollerIn(element: Element): Element | null {
  let inner = element.firstElementChild
  while (inner && !/auto|scroll/.test(getComputedStyle(inner).overflowY)) inner = inner.firstElementChild
  return inner
}
