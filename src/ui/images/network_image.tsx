import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { mayOpen } from '../../core/network/allowed_addresses.ts'
import { cachedImageAddress, type ImageKind } from '../../core/network/images.ts'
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
}

/**
 * A picture from the web that fills its box. Until it is there, and when it doesn't come, the placeholder shows. It is
 * decoration: whatever it stands on has a name of its own.
 */
export function NetworkImage({ placeholder, ...picture }: NetworkImageProps) {
  const { address } = picture
  return (
    <span className={styles.frame} aria-hidden>
      {placeholder && <span className={styles.placeholder}>{placeholder}</span>}
      {address && isWebImageAddress(address) && <Picture {...picture} address={address} />}
    </span>
  )
}

function Picture({
  address,
  kind,
  fit = 'cover',
  position,
  inset = 0,
}: Omit<NetworkImageProps, 'placeholder'> & { address: string }) {
  const image = useRef<HTMLImageElement>(null)
  useLayoutEffect(() => {
    const element = image.current!
    const frame = element.parentElement!
    const callOff = whenMotionRests(() => {
      element.src = cachedImageAddress(address, kind)
      // It may be in memory still.
      if (element.complete && element.naturalWidth > 0) frame.dataset.loaded = kind
    })
    return () => {
      callOff()
      delete frame.dataset.loaded
      // An element that is gone goes on loading, and with it one of the few connections.
      element.removeAttribute('src')
    }
  }, [address, kind])
  return (
    <img
      ref={image}
      className={styles.image}
      alt=""
      decoding="async"
      draggable={false}
      style={{
        objectFit: fit,
        objectPosition: position,
        ...(inset > 0 && { padding: inset, background: 'var(--surface)' }),
      }}
      onLoad={() => {
        const frame = image.current!.parentElement!
        if (frame.dataset.loaded !== undefined) return
        frame.dataset.loaded = kind
        // A transition in the style would tell the whole page of its every step, and posters come by the dozen: each that
        // fades is a layer of its own meanwhile.
        if (!('lowTier' in document.documentElement.dataset)) image.current!.animate({ opacity: [0, 1] }, 120)
      }}
    />
  )
}
