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
  /** Free space around the picture in pixels, in the colour of surfaces. */
  inset?: number
  /** Called when the picture can't be loaded. */
  onMissing?: () => void
}

/**
 * A picture from the web that fills its box. The placeholder shows until the picture has loaded, and if it never does.
 * Screen readers skip it, so whatever it stands on needs a label.
 */
export function NetworkImage({ placeholder, ...picture }: Picture & { placeholder?: ReactNode }) {
  return (
    <span ref={usePicture(picture)} className={pictureFrame} aria-hidden>
      {placeholder}
    </span>
  )
}

/** The class of an element that gets its picture from `usePicture`. */
export const pictureFrame = styles.frame!

/**
 * Loads a picture into the element that gets the `ref`, for a control that has a `pictureFrame` of its own. The picture
 * covers the frame's first child.
 */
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
      if (!isWebImageAddress(address)) return latestMissing.current?.()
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
        // Fades in by script, since a CSS transition would notify the whole page of each step. Slow devices do without
        // the fade: posters come by the dozen, and each one that fades is a layer of its own.
        if (!('lowTier' in document.documentElement.dataset)) picture.animate({ opacity: [0, 1] }, 120)
      }
      frame.insertBefore(picture, frame.children[1] ?? null)
      picture.src = cachedImageAddress(address, kind)
      image = picture
      // A picture that is still in memory is shown at once.
      if (picture.complete && picture.naturalWidth > 0) show()
    }
    // While a list scrolls fast, pictures that fly past never get an element.
    const callOff = whenMotionRests(load)
    return () => {
      callOff()
      if (!image) return
      image.onload = null
      image.onerror = null
      delete frame.dataset.loaded
      // Stops the loading. A removed element would go on with it, and keep one of the browser's few connections.
      image.removeAttribute('src')
      image.remove()
    }
  }, [address, kind, fit, position, inset])
  return ref
}
