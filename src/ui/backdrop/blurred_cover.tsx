import { useLayoutEffect, useRef } from 'react'
import { cachedImageAddress } from '../../core/network/images.ts'
import styles from './blurred_cover.module.css'

const width = 192
const height = 108

/**
 * A blurred picture that fills its box. The blur is drawn once, on a small canvas, and the page shows the result
 * enlarged, as an ordinary picture. With a CSS filter, or with the canvas itself in the page, the browser would repeat
 * that work in each frame.
 */
export function BlurredCover({ address }: { address: string }) {
  const shown = useRef<HTMLImageElement>(null)
  useLayoutEffect(() => {
    if ('plainBackdrop' in document.documentElement.dataset) return
    const image = new Image()
    const draw = () => {
      const target = shown.current
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const context = canvas.getContext('2d')
      if (!target || !context) return
      // `data-drawn` makes the picture visible. It has to be set before the canvas gets its filter: the filter makes
      // Chromium compute the styles, and a picture that was transparent at that moment would fade in.
      target.dataset.drawn = ''
      const scale = Math.max(width / image.naturalWidth, height / image.naturalHeight)
      const [w, h] = [image.naturalWidth * scale, image.naturalHeight * scale]
      context.filter = `blur(${(28 * width) / 960}px)`
      context.drawImage(image, (width - w) / 2, (height - h) / 2, w, h)
      target.src = canvas.toDataURL()
    }
    image.src = cachedImageAddress(address, 'art')
    // A picture that is in memory already is drawn before the first frame, without a fade of its own. While one
    // backdrop fades over to the next, a second fade would leave a dark moment between them.
    if (image.complete && image.naturalWidth > 0) draw()
    else image.onload = draw
    return () => {
      image.onload = null
    }
  }, [address])
  return <img ref={shown} className={styles.art} alt="" />
}
