import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { classNames } from '../../../ui/controls/class_names.ts'
import { SkeletonBlock } from '../../../ui/controls/skeletons.tsx'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import styles from './title_page.module.css'

/** A title's page before anything is known of it. */
export function TitleSkeleton() {
  const side = useLayout(contentSidePadding)
  const isUpright = useLayout(isNarrowPortrait)
  const television = useLayout(isTvLayout)
  return (
    <div className={styles.skeleton}>
      <div className={styles.stage} data-upright={isUpright || undefined} style={{ paddingInline: side }}>
        <div className={classNames(styles.texts, styles.lines)}>
          <SkeletonBlock width={320} height={36} />
          <SkeletonBlock width={200} height={16} />
          <SkeletonBlock width={180} height={television ? 56 : 48} radius={28} />
          <SkeletonBlock width={240} height={14} />
        </div>
        <div className={styles.poster}>
          <SkeletonBlock height="100%" />
        </div>
      </div>
      <div className={styles.circles} style={{ paddingInline: side }}>
        {Array.from({ length: 6 }, (_, index) => (
          <SkeletonBlock key={index} width={television ? 88 : 64} height={television ? 88 : 64} circle />
        ))}
      </div>
    </div>
  )
}
