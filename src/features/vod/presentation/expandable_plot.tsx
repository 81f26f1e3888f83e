/*
 * Shows a plot cut to its first lines and, if the parent says it is long, a button that opens and
 * closes it. The open state lives here, but whether the text is long lives with the parent: the
 * paragraph is measured here, reported through `onMeasured`, and comes back as `isLong`. The
 * parent needs that answer too, to link the focus zones around the button.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { useLanguage } from '../../../ui/language.ts'
import styles from './expandable_plot.module.css'

/** The first lines of a plot. A long one has a "More" button that shows the rest. */
export function ExpandablePlot({
  plot,
  isLong,
  onMeasured,
  ...zone
}: Pick<FocusZoneConfig, 'zoneId' | 'memoryKey' | 'neighbours'> & {
  plot: string
  isLong: boolean
  /** Tells whether the text has more lines than are shown at first. */
  onMeasured: (isLong: boolean) => void
}) {
  const text = texts(useLanguage())
  const paragraph = useRef<HTMLParagraphElement>(null)
  const [isOpen, setOpen] = useState(false)
  useLayoutEffect(() => {
    // An open paragraph shows all its lines and would count as short, which would take away the
    // button that closes it. So the last answer stands until it is closed again.
    if (isOpen) return
    const element = paragraph.current!
    // Both heights are rounded to whole pixels, so one pixel of difference is ignored: 121 against
    // 120 is short, 144 against 120 is long.
    const observer = new ResizeObserver(() => onMeasured(element.scrollHeight > element.clientHeight + 1))
    observer.observe(element)
    return () => observer.disconnect()
  }, [plot, isOpen, onMeasured])
  return (
    <>
      <p ref={paragraph} className={styles.plot} data-open={isOpen || undefined} dir="auto">
        {plot}
      </p>
      {isLong && (
        <FocusZoneRegion {...zone} itemKeys={moreKeys} className={styles.more}>
          {(region) => (
            <FocusSurfaceButton
              node={region.nodeFor('more')}
              tone="clear"
              label={isOpen ? text.less : text.more}
              className={styles.button}
              onSelect={() => setOpen(!isOpen)}
            />
          )}
        </FocusZoneRegion>
      )}
    </>
  )
}

const moreKeys = ['more']

const texts = defineTexts({
  less: { en: 'Less', fr: 'Moins', es: 'Menos', ar: 'أقل' },
})
