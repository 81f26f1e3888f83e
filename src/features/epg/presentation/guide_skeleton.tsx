import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { guideMetrics } from './guide_metrics.ts'
import styles from './guide_skeleton.module.css'

const widths = [
  [80, 160, 100, 220, 120],
  [140, 100, 200, 90, 180],
  [100, 200, 120, 160, 110],
]

/** Stands in for the guide while it loads, in the same sizes, so that nothing moves when the guide comes. */
export function GuideSkeleton() {
  const { axisHeight, rowHeight, columnWidth, logoSize } = useLayout(guideMetrics)
  return (
    <div className={styles.guide} style={{ paddingBlockStart: axisHeight }}>
      {Array.from({ length: 8 }, (_, row) => (
        <div key={row} className={styles.row} style={{ blockSize: rowHeight }}>
          <div className={styles.channel} style={{ inlineSize: columnWidth }}>
            <SkeletonBlock width={logoSize} height={logoSize} />
            <SkeletonBlock width={110} height={12} />
          </div>
          {widths[row % 3]!.map((width, i) => (
            <SkeletonBlock key={i} width={width} height="100%" radius={12} />
          ))}
        </div>
      ))}
    </div>
  )
}
