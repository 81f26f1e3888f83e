import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { mayOpen } from '../../core/network/allowed_addresses.ts'
import { cachedImageAddress, type ImageKind } from '../../core/network/images.ts'
import { findHidingGround } from './logo_ground.ts'
import { whenMotionRests } from './resting_pictures.ts'
import styles from './network_image.module.css'

export const isWebImageAddress = (address: string) => mayOpen('host', address.trim())

interface Picture {
  address: string | null | undefined
  kind: ImageKind
  fit?: 'cover' | 'contain'
  position?: CSSProperties['objectPosition']
  /** Free space around the picture, on the colour of surfaces. */
  inset?: number
  /** There is no such picture. */
  onMissing?: () => void
}

/**
 * A picture from the web that fills its box. Until it is there, and when it doesn't come, the placeholder shows. It is
 * decoration: whatever it stands on has a name of its own.
 */
export function NetworkImage({ placeholder, ...picture }: Picture & { placeholder?: ReactNode }) {
  return (
    <span ref={usePicture(picture)} className={pictureFrame} aria-hidden>
      {placeholder}
    </span>
  )
}

/** The class of what holds a picture of `usePicture`. */
export const pictureFrame = styles.frame!

/** The same for a control with such a frame of its own. The picture covers what comes first in it. */
export function usePicture({ address, kind, fit = 'cover', position = '', inset = 0, onMissing }: Picture) {
  const ref = useRef<HTMLSpanElement>(null)
  const latestMissing = useRef(onMissing)
  useLayoutEffect(() => {
    latestMissing.current = onMissing
  })
  useLayoutEffect(() => {
    if (!address) return
    const frame = ref.current!
    let image: HTMLImageElement | undefined
    const load = () => {
      if (!isWebImageAddress(address)) return
      const picture = Object.assign(new Image(), { className: styles.image, decoding: 'async', draggable: false })
      Object.assign(picture.style, { objectFit: fit, objectPosition: position })
      if (inset > 0)
        Object.assign(picture.style, { padding: `${inset}px`, background: 'var(--ground, var(--surface))' })
      const show = () => {
        frame.dataset.loaded = kind
        if (kind === 'logo') findHidingGround(picture.src, (ground) => (picture.dataset.hiddenOn = ground))
      }
      picture.onerror = () => latestMissing.current?.()
      picture.onload = () => {
        if (frame.dataset.loaded !== undefined) return
        show()
        // A transition in the style would tell the whole page of its every step, and posters come by the dozen: each that
        // fades is a layer of its own meanwhile.
        if (!('lowTier' in document.documentElement.dataset)) picture.animate({ opacity: [0, 1] }, 120)
      }
      frame.insertBefore(picture, frame.children[1] ?? null)
      picture.src = cachedImageAddress(address, kind)
      image = picture
      // It may be in memory still.
      if (picture.complete && picture.naturalWidth > 0) show()
    }
    // What flies past never gets its element.
    const callOff = whenMotionRests(load)
    return () => {
      callOff()
      if (!image) return
      image.onload = null
      image.onerror = null
      delete frame.dataset.loaded
      // An element that is gone goes on loading, and with it one of the few connections.
      image.removeAttribute('src')
      image.remove()
    }
  }, [address, kind, fit, position, inset])
  return ref
}
