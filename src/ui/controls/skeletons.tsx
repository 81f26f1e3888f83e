import styles from './skeletons.module.css'

/** A grey shape in the place of something that still loads. */
export function SkeletonBlock({
  width,
  height,
  radius = 8,
  circle = false,
}: {
  width?: number | string
  height?: number | string
  radius?: number
  circle?: boolean
}) {
  const style = { inlineSize: width, blockSize: height, borderRadius: circle ? '50%' : radius }
  return <div className={styles.block} style={style} aria-hidden />
}

export function SkeletonCardList({ count = 6 }) {
  return (
    <div className={styles.list}>
      {Array.from({ length: count }, (_, index) => (
        <div key={index} className={styles.card} style={{ blockSize: 88 }}>
          <SkeletonBlock width={24} height={24} circle />
          <div className={styles.lines}>
            <SkeletonBlock width={200} height={16} />
            <SkeletonBlock width={130} height={13} />
          </div>
          <SkeletonBlock width={4} height={18} radius={4} />
        </div>
      ))}
    </div>
  )
}

export function SkeletonRowList({ rowHeight }: { rowHeight: number }) {
  return (
    <div className={styles.list}>
      {Array.from({ length: 8 }, (_, index) => (
        <div key={index} className={styles.row} style={{ blockSize: rowHeight }}>
          <SkeletonBlock width={44} height={44} />
          <div className={styles.lines}>
            <SkeletonBlock width={160} height={14} />
            <SkeletonBlock width={100} height={12} />
          </div>
        </div>
      ))}
    </div>
  )
}
