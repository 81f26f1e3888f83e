import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { mayOpen } from '../../core/network/allowed_addresses.ts'
import { cachedImageAddress, type ImageKind } from '../../core/network/images.ts'
import { findHidingGround } from './logo_ground.ts'
import { whenMotionRests } from './resting_pictures.ts'
import styles from './network_image.module.css'

export const isWebImageAddress = (address: string) => mayOpen('host', address.trim())

interface NetworkImageProps {
  address: string | null | undefined
  kind: ImageKind
  fit?: 'cover' | 'contain'
  position?: CSSProperties['objectPosition']
  /** Free space around the picture, on the colour of surfaces. */
  inset?: number
  placeholder?: ReactNode
  /** There is no such picture. */
  onMissing?: () => void
}

/**
 * A picture from the web that fills its box. Until it is there, and when it doesn't come, the placeholder shows. It is
 * decoration: whatever it stands on has a name of its own.
 */
export function NetworkImage({
  address,
  kind,
  fit = 'cover',
  position = '',
  inset = 0,
  placeholder,
  onMissing,
}: NetworkImageProps) {
  const ref = useRef<HTMLSpanElement>(null)
  const latestMissing = useRef(onMissing)
  useLayoutEffect(() => {
    latestMissing.current = onMissing
  })
  useLayoutEffect(() => {
    if (!address || !isWebImageAddress(address)) return
    const frame = ref.current!
    const image = Object.assign(new Image(), { className: styles.image, decoding: 'async', draggable: false })
    Object.assign(image.style, { objectFit: fit, objectPosition: position })
    if (inset > 0) Object.assign(image.style, { padding: `${inset}px`, background: 'var(--ground, var(--surface))' })
    const show = () => {
      frame.dataset.loaded = kind
      if (kind === 'logo') findHidingGround(image.src, (ground) => (image.dataset.hiddenOn = ground))
    }
    image.onerror = () => latestMissing.current?.()
    image.onload = () => {
      if (frame.dataset.loaded !== undefined) return
      show()
      // A transition in the style would tell the whole page of its every step, and posters come by the dozen: each that
      // fades is a layer of its own meanwhile.
      if (!('lowTier' in document.documentElement.dataset)) image.animate({ opacity: [0, 1] }, 120)
    }
    // What flies past never gets its element.
    const callOff = whenMotionRests(() => {
      frame.append(image)
      image.src = cachedImageAddress(address, kind)
      // It may be in memory still.
      if (image.complete && image.naturalWidth > 0) show()
    })
    return () => {
      callOff()
      image.onload = null
      image.onerror = null
      delete frame.dataset.loaded
      // An element that is gone goes on loading, and with it one of the few connections.
      image.removeAttribute('src')
      image.remove()
    }
  }, [address, kind, fit, position, inset])
  return (
    <span ref={ref} className={styles.frame} aria-hidden>
      {placeholder && <span className={styles.placeholder}>{placeholder}</span>}
    </span>
  )
}
