/*
 * Wraps scrolling content and adds two touch gestures. A pull that begins at the top moves a round
 * mark down with the finger, and letting go far enough down calls `onRefresh`. Separately,
 * `useSnapBack` waits until scrolling has ended and returns to the top if it stopped close by. The
 * pull is kept in refs and written straight to the mark's style, so that a moving finger causes no
 * rendering; only the refreshing state is React state.
 */
import { useEffect, useRef, useState, type ReactNode, type TouchEvent } from 'react'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { focusTree } from '../../../ui/focus/focus_tree.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { reducedMotion } from '../../../ui/motion/motion.ts'
import styles from './pull_to_refresh.module.css'

/**
 * Measured in the mark's travel, which is half of the finger's: 60 here takes a pull of 120
 * pixels, and the limit of 90 is reached at 180.
 */
const refreshesAfter = 60
const furthest = 90
const snapsBackWithin = 220

/** A scrolling area, which refreshes when a finger pulls it down from its top. */
export function PullToRefresh({ onRefresh, children }: { onRefresh: () => Promise<void>; children: ReactNode }) {
  const scroller = useRef<HTMLDivElement>(null)
  const mark = useRef<HTMLDivElement>(null)
  // The finger's height on the screen where the pull began, or null while no pull is going on.
  const startedAt = useRef<number | null>(null)
  const pulled = useRef(0)
  const bottomInset = useShellBottomInset()
  const [isRefreshing, setIsRefreshing] = useState(false)
  const pull = (way: number) => {
    pulled.current = way
    // At rest the mark stands at -40 pixels, above the top edge. A pull of 60 brings it to 20.
    mark.current!.style.translate = `-50% ${way - 40}px`
  }
  const end = () => {
    startedAt.current = null
    // Must be read before `pull(0)`, which clears the distance.
    const isWanted = pulled.current >= refreshesAfter
    pull(0)
    // A pull during a refresh only moves the mark and doesn't start a second one.
    if (!isWanted || isRefreshing) return
    setIsRefreshing(true)
    onRefresh()
      .finally(() => setIsRefreshing(false))
      .catch(reportError)
  }
  useSnapBack(scroller)
  return (
    <div className={styles.frame}>
      <div
        ref={scroller}
        className={styles.scroller}
        style={{ scrollPaddingBlockEnd: bottomInset }}
        onTouchStart={({ touches }: TouchEvent) => {
          // Some browsers report a negative offset while the content bounces, which counts as the
          // top, too.
          startedAt.current = scroller.current!.scrollTop <= 0 ? touches[0]!.clientY : null
        }}
        onTouchMove={({ touches }: TouchEvent) => {
          if (startedAt.current === null) return
          // Once the content itself scrolls, the gesture is no longer a pull, and stays so until
          // the next touch begins.
          if (scroller.current!.scrollTop > 0) startedAt.current = null
          // From 100 to 240 the finger moves 140 pixels, which gives 70 and is enough to refresh.
          // Moving up gives a negative number, which becomes 0.
          pull(startedAt.current === null ? 0 : between(0, (touches[0]!.clientY - startedAt.current) / 2, furthest))
        }}
        onTouchEnd={end}
        onTouchCancel={end}
      >
        {children}
      </div>
      <div ref={mark} className={styles.mark} data-refreshing={isRefreshing || undefined} aria-hidden>
        {isRefreshing ? <SpinningIcon name="refresh" size={20} /> : <Icon name="refresh" size={20} />}
      </div>
    </div>
  )
}

/** Scrolls to the very top when a finger has stopped near it. Not after keys, which scroll the focus into view. */
function useSnapBack(scroller: { current: HTMLDivElement | null }) {
  useEffect(() => {
    const element = scroller.current!
    let timer: ReturnType<typeof setTimeout> | undefined
    const snapBack = () => {
      const { scrollTop, scrollHeight, clientHeight } = element
      // The end of a short list can lie within the snapping distance. Without this test its last
      // row would slide away each time someone reached it. Half a pixel allows for fractional
      // offsets.
      const isAtEnd = scrollTop >= scrollHeight - clientHeight - 0.5
      if (focusTree.highlightMode === 'traditional' || scrollTop > snapsBackWithin || isAtEnd) return
      element.scrollTo({ top: 0, behavior: reducedMotion() ? 'instant' : 'smooth' })
    }
    const onScrollEnd = () => {
      clearTimeout(timer)
      // The short wait lets a new touch cancel the snap, and a further `scrollend` starts it anew.
      timer = setTimeout(snapBack, 120)
    }
    const onTouch = () => clearTimeout(timer)
    element.addEventListener('scrollend', onScrollEnd)
    element.addEventListener('touchstart', onTouch, { passive: true })
    return () => {
      clearTimeout(timer)
      element.removeEventListener('scrollend', onScrollEnd)
      element.removeEventListener('touchstart', onTouch)
    }
  }, [scroller])
}

const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))
