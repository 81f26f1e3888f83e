import { useEffect, useLayoutEffect, useRef } from 'react'
import { usePage } from '../../app/router/navigator_view.tsx'

/** Calls back each time this page comes into view: when it opens, and when what covered it is gone. */
export function usePageArrival(arrived: () => void) {
  const { tickersEnabled } = usePage()
  const latest = useRef(arrived)
  useLayoutEffect(() => {
    latest.current = arrived
  })
  useEffect(() => {
    if (!tickersEnabled) return
    // By the second frame the page's focus zones are there.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => latest.current())
    })
    return () => cancelAnimationFrame(frame)
  }, [tickersEnabled])
}
