import { useCallback, useEffect, useRef, useState } from 'react'
import { keyPressOf } from '../../../ui/focus/keys.ts'

const restMs = 3000

/** The controls come with any key and go after 3 s without one. */
export function useControlsVisibility({ isHeld, hasKeys }: { isHeld: boolean; hasKeys: boolean }) {
  const [isShown, setShown] = useState(true)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** Somebody is there. */
  const wake = useCallback(() => {
    setShown(true)
    clearTimeout(timer.current)
    if (!isHeld) timer.current = setTimeout(() => setShown(false), restMs)
  }, [isHeld])
  useEffect(() => {
    if (isShown) wake()
    return () => clearTimeout(timer.current)
  }, [isShown, wake])
  useEffect(() => {
    if (!hasKeys) return
    const onKey = (event: KeyboardEvent) => keyPressOf(event).key !== 'back' && wake()
    window.addEventListener('keydown', onKey, { capture: true })
    return () => window.removeEventListener('keydown', onKey, { capture: true })
  }, [hasKeys, wake])
  return { isShown, wake, hide: useCallback(() => setShown(false), []) }
}
