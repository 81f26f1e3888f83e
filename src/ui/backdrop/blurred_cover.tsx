import { useEffect, useRef } from 'react'
import { cachedImageAddress } from '../../core/network/images.ts'
import styles from './blurred_cover.module.css'

/** Blurred once, in a small canvas that the page enlarges: a filter would blur the whole screen again for each frame. */
export function BlurredCover({ address }: { address: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    if ('plainBackdrop' in document.documentElement.dataset) return
    const image = new Image()
    image.onload = () => {
      const target = canvas.current
      const context = target?.getContext('2d')
      if (!target || !context) return
      const { width, height } = target
      const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight)
      const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale]
      context.filter = `blur(${(28 * width) / 960}px)`
      context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h)
      target.dataset.drawn = ''
    }
    image.src = cachedImageAddress(address, 'art')
    return () => {
      image.onload = null
    }
  }, [address])
  return <canvas ref={canvas} width={192} height={108} className={styles.art} />
}
