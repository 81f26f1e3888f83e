/*
 * Lays a column beside the content and opens or closes it according to which of the two has the
 * focus. Two focus nodes, one around each part, report when the focus enters. The effect then
 * switches `data-open` on the frame directly, without rendering, and animates the content from its
 * old place to its new one.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { FocusNode, focusTree } from '../../../ui/focus/focus_tree.ts'
import { isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import { FocusParent, useFocusRef } from '../../../ui/focus/react.tsx'
import { reducedMotion, standardMotion } from '../../../ui/motion/motion.ts'
import styles from './sliding_column.module.css'

/**
 * A column that opens when it gets the focus, and closes when a key moves the focus into the content. Touches leave it
 * as it is. Each change lays the page out once, and then only moves what is drawn.
 */
export function SlidingColumn({
  column,
  isOpenAtFirst,
  children,
}: {
  column: ReactNode
  isOpenAtFirst: boolean
  children: ReactNode
}) {
  const frame = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  // Kept from the first render, so React sees the same attribute value each time and doesn't
  // overwrite what the effect has set since.
  const [wasOpen] = useState(isOpenAtFirst)
  const [columnNode] = useState(regionNode)
  const [contentNode] = useState(regionNode)
  useLayoutEffect(() => {
    const show = (isOpen: boolean) => {
      const { dataset } = frame.current!
      // Focus moving about within the same part must not start the animation again.
      if ((dataset.open !== undefined) === isOpen) return
      if (isOpen) dataset.open = ''
      else delete dataset.open
      // The layout has already changed at this point; only the movement is left out.
      if (reducedMotion() || 'lowTier' in document.documentElement.dataset) return
      // Percentages refer to the content's new width. If the column takes a quarter of the frame,
      // that is a third of the content once it is open (1/4 of 3/4) and a quarter once it is
      // closed. Right-to-left layouts mirror the direction.
      const from = (isOpen ? -1 / 3 : 1 / 4) * (isRightToLeft() ? -100 : 100)
      content.current!.animate(
        { translate: [`${from}% 0`, '0 0'] },
        { duration: standardMotion.mediumMs, easing: standardMotion.standardCurve },
      )
    }
    const stops = [
      columnNode.listen((hasFocus) => hasFocus && show(true)),
      contentNode.listen((hasFocus) => hasFocus && focusTree.highlightMode === 'traditional' && show(false)),
    ]
    // Both listeners must go, since they write to a frame that is gone after unmounting.
    return () => stops.forEach((stop) => stop())
  }, [columnNode, contentNode])
  return (
    <div ref={frame} className={styles.frame} data-open={wasOpen ? '' : undefined}>
      <div ref={useFocusRef(columnNode)} className={styles.column}>
        <FocusParent node={columnNode}>{column}</FocusParent>
      </div>
      <div ref={content} className={styles.content}>
        <div ref={useFocusRef(contentNode)} className={styles.fill}>
          <FocusParent node={contentNode}>{children}</FocusParent>
        </div>
      </div>
    </div>
  )
}

/**
 * These nodes only group what is inside them: they can't take the focus themselves, and traversal
 * passes over them.
 */
const regionNode = () => new FocusNode('SlidingColumn', { canRequestFocus: false, skipTraversal: true })
