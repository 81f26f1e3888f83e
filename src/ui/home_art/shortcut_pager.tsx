import { Children, useState, type CSSProperties, type ReactNode } from 'react'
import { textWidth } from '../type/text_width.ts'
import { useBoxSize } from './box_size.ts'
import styles from './shortcut_pager.module.css'

/** The least space left and right of a label, in pixels for both sides together. */
const tilePadding = 4

/** Shortcuts in pages that a finger swipes. Dots tell which page is in view. */
export function ShortcutPager({
  most,
  labels,
  children,
}: {
  /** The most shortcuts on a page. There are fewer when the labels need the room. */
  most: number
  labels: readonly string[]
  children: ReactNode
}) {
  const [page, setPage] = useState(0)
  const [box, ref] = useBoxSize<HTMLDivElement>()
  const widest = Math.max(...labels.map((label) => textWidth(label, '--type-caption'))) + tilePadding
  const perPage = box ? Math.max(1, Math.min(most, Math.floor(box.width / widest))) : most
  const tiles = Children.toArray(children)
  const pages = Math.ceil(tiles.length / perPage)
  return (
    <div ref={ref} style={{ '--per-page': perPage } as CSSProperties}>
      <div
        className={styles.strip}
        onScroll={({ currentTarget: { scrollLeft, clientWidth } }) => {
          // In right-to-left languages `scrollLeft` counts down from 0.
          if (clientWidth > 0) setPage(Math.round(Math.abs(scrollLeft) / clientWidth))
        }}
      >
        {tiles.map((tile, index) => (
          <div
            key={index}
            className={styles.place}
            style={{ '--before': index % perPage } as CSSProperties}
            data-starts-page={index % perPage === 0 || undefined}
          >
            {tile}
          </div>
        ))}
        {/* Makes the last page as wide as the others. */}
        <div className={styles.rest} style={{ '--empty': pages * perPage - tiles.length } as CSSProperties} />
      </div>
      {pages > 1 && (
        <div className={styles.dots} aria-hidden>
          {Array.from({ length: pages }, (_, index) => (
            <span key={index} data-current={index === page || undefined} />
          ))}
        </div>
      )}
    </div>
  )
}
