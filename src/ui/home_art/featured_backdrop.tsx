import { useEffect, useRef, useState, type ReactNode } from 'react'
import { cachedImageAddress } from '../../core/network/images.ts'
import { CrossFade } from '../backdrop/cross_fade.tsx'
import styles from './featured_backdrop.module.css'

export interface Featured {
  readonly id: string
  readonly backdrop: string | null
}

/**
 * The large art at the top of a page of films or series, behind the words about the featured title. When the title
 * changes, the new art is loaded first, and only then fades in.
 */
export function FeaturedBackdrop<T extends Featured>({
  featured,
  upcoming = [],
  height,
  art,
  caption,
}: {
  /** The title to show. While this is null, the last one stays. */
  featured: T | null
  /** Addresses of art that is likely to be shown next, to be loaded in advance. */
  upcoming?: readonly string[]
  height: number
  art: (item: T) => ReactNode
  caption: (item: T) => ReactNode
}) {
  const [shown, setShown] = useState(featured)
  const isVisible = height > 0
  const layers = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!featured || !isVisible) return
    // False once another title is featured. The art of this title may still be loading then, and must no longer appear.
    let isNewest = true
    precacheBackdrop(featured.backdrop)
      .then(() => layers.current && endOfFades(layers.current))
      .then(() => {
        if (!isNewest) return
        setShown((old) => (old?.id === featured.id ? old : featured))
        return Promise.all(upcoming.map(precacheBackdrop))
      })
      .catch(reportError)
    return () => {
      isNewest = false
    }
    // Runs again for another title, but not when the data of the same title changes.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [featured?.id, isVisible])
  if (!isVisible || !shown) return <div style={{ blockSize: Math.max(height, 0) }} />
  const item = featured?.id === shown.id ? featured : shown
  return (
    <div className={styles.box} style={{ blockSize: height }}>
      <div ref={layers} className={styles.art} aria-hidden>
        <CrossFade id={item.id} durationMs={320}>
          <div className={styles.drift}>{art(item)}</div>
        </CrossFade>
      </div>
      <div className={styles.scrim} />
      <div key={item.id} className={styles.caption}>
        {caption(item)}
      </div>
    </div>
  )
}

/** Waits for running fades to end. Art that faded out before it had faded in would leave the box dark. */
function endOfFades(layers: HTMLElement) {
  const fades = layers.getAnimations({ subtree: true }).filter((motion) => motion instanceof CSSTransition)
  return Promise.allSettled(fades.map(({ finished }) => finished))
}

/** Loads a picture. Resolves when it is ready to be drawn, or can't be loaded. */
async function precacheBackdrop(address: string | null) {
  if (!address) return
  const image = new Image()
  image.src = cachedImageAddress(address, 'art')
  await image.decode().catch(() => {}) // without art, the layer shows its placeholder
}
