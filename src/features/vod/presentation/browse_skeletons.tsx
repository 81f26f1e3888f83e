import type { CSSProperties } from 'react'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { posterTileWidth, useTileWidth } from '../shared/rail_sizes.ts'
import styles from './browse_skeletons.module.css'

/** Replaces a rail's posters while they load. A held key passes hundreds, so this is one element without animation. */
export function PostersSkeleton() {
  const side = useLayout(contentSidePadding)
  const width = useTileWidth((screen, room) => posterTileWidth(screen, 10, room))
  return <div className={styles.posters} style={{ '--tile': `${width}px`, marginInlineStart: side } as CSSProperties} />
}

/** Replaces a section's rails until its titles are known. */
export function RailsSkeleton() {
  const side = useLayout(contentSidePadding)
  return (
    <div className={styles.rails}>
      {[0, 1].map((rail) => (
        <div key={rail}>
          <div className={styles.title} style={{ marginInlineStart: side }}>
            <SkeletonBlock width={220} height={22} />
          </div>
          <PostersSkeleton />
        </div>
      ))}
    </div>
  )
}
