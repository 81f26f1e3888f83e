import { useCallback, useState, type RefCallback } from 'react'
import type { Size } from './hero_art_layout.ts'

/** Measures the element that gets the `ref`, before the first frame is drawn and whenever its size changes. */
export function useBoxSize<E extends HTMLElement>(): readonly [Size | null, RefCallback<E>] {
  const [size, setSize] = useState<Size | null>(null)
  const ref = useCallback((element: E | null) => {
    if (!element) return
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element
      // A covered page has no size. The last one is kept, since the page will come back as it was.
      if (width > 0) setSize((old) => (old?.width === width && old.height === height ? old : { width, height }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return [size, ref]
}
