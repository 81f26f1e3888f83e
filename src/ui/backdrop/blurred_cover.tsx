import { useLayoutEffect, useRef } from 'react'
import { cachedImageAddress } from '../../core/network/images.ts'
import styles from './blurred_cover.module.css'

/** Blurred once, in a small canvas that the page enlarges: a filter would blur the whole screen again for each frame. */
export function BlurredCover({ address }: { address: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useLayoutEffect(() => {
    if ('plainBackdrop' in document.documentElement.dataset) return
    const image = new Image()
    const draw = () => {
      const target = canvas.current
      const context = target?.getContext('2d')
      if (!target || !context) return
      // First: the filter makes Chromium work out the styles, and a fade would begin.
      target.dataset.drawn = ''
      const { width, height } = target
      const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight)
      const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale]
      context.filter = `blur(${(28 * width) / 960}px)`
      context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h)
    }
    image.src = cachedImageAddress(address, 'art')
    // What is in memory already stands there from the first frame on: with a fade of its own, it would leave a dark gap
    // between two pictures that fade over.
    if (image.complete && image.naturalWidth > 0) draw()
    else image.onload = draw
    return () => {
      image.onload = null
    }
  }, [address])
  return <canvas ref={canvas} width={192} height={108} className={styles.art} />
}
