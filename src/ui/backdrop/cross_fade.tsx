import { useEffect, useState, type CSSProperties, type ReactNode } from 'react'
import { reducedMotion } from '../motion/motion.ts'
import styles from './cross_fade.module.css'

interface Layer {
  readonly id: string
  readonly content: ReactNode
}

/** Fills its box, and fades over to the new content when `id` changes. */
export function CrossFade({ id, durationMs, children }: { id: string; durationMs: number; children: ReactNode }) {
  const [leaving, setLeaving] = useState<readonly Layer[]>([])
  const [shown, setShown] = useState<Layer>({ id, content: children })
  const [first] = useState(shown)
  if (shown.id !== id) {
    // Content that comes back while it is still fading out isn't stacked twice.
    setLeaving([...leaving, shown].filter((layer) => layer.id !== id))
    setShown({ id, content: children })
  }
  useEffect(
    () => () => {
      // Each layer has a timer of its own: with one timer for all, layers would pile up while a held key keeps changing
      // the content.
      const remove = () => setLeaving((old) => old.filter((layer) => layer !== shown))
      setTimeout(remove, reducedMotion() ? 0 : durationMs)
    },
    [shown, durationMs],
  )
  return (
    <div className={styles.stack} style={{ '--fade': `${durationMs}ms` } as CSSProperties}>
      {[...leaving, { id, content: children }].map((layer) => (
        <div
          key={layer.id}
          className={styles.layer}
          data-first={shown === first || undefined}
          data-leaving={layer.id === id ? undefined : ''}
        >
          {layer.content}
        </div>
      ))}
    </div>
  )
}
