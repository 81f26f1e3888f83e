import { useRef, useState, type CSSProperties, type PointerEvent } from 'react'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import styles from './seek_bar.module.css'

/** Shows a film's position and length. A finger or mouse can drag the position; the film follows on release. */
export function SeekBar({
  label,
  positionMs,
  durationMs,
  onSeek,
}: {
  label: string
  positionMs: number
  /** 0 while the length isn't known. */
  durationMs: number
  onSeek: (positionMs: number) => void
}) {
  const track = useRef<HTMLDivElement>(null)
  const [draggedMs, setDraggedMs] = useState<number | null>(null)
  const shownMs = Math.min(draggedMs ?? positionMs, Math.max(durationMs, 0))
  const under = ({ clientX }: PointerEvent) => {
    const { left, right, width } = track.current!.getBoundingClientRect()
    const part = (isRightToLeft() ? right - clientX : clientX - left) / width
    return Math.round((Math.min(Math.max(part, 0), 1) * durationMs) / 1000) * 1000
  }
  return (
    <div className={styles.bar}>
      <TimeLabel ms={shownMs} ofMs={durationMs} />
      <div
        ref={track}
        className={styles.target}
        role="slider"
        aria-label={label}
        aria-disabled={durationMs === 0}
        aria-valuemin={0}
        aria-valuemax={Math.floor(durationMs / 1000)}
        aria-valuenow={Math.floor(shownMs / 1000)}
        aria-valuetext={formatClockDuration(shownMs, durationMs)}
        style={{ '--played': durationMs > 0 ? shownMs / durationMs : 0 } as CSSProperties}
        onPointerDown={(event) => {
          if (durationMs === 0 || event.button !== 0) return
          event.currentTarget.setPointerCapture(event.pointerId)
          setDraggedMs(under(event))
        }}
        onPointerMove={(event) => draggedMs !== null && setDraggedMs(under(event))}
        onPointerUp={(event) => {
          if (draggedMs !== null) onSeek(under(event))
          setDraggedMs(null)
        }}
        onPointerCancel={() => setDraggedMs(null)}
      >
        <div className={styles.track}>
          <div className={styles.played} />
        </div>
        <div className={styles.thumb} />
      </div>
      <TimeLabel ms={durationMs} ofMs={durationMs} />
    </div>
  )
}

/** Shows a time. It is always as wide as the film's whole length would be, so that nothing moves as time passes. */
function TimeLabel({ ms, ofMs }: { ms: number; ofMs: number }) {
  return (
    <span className={styles.time} dir="ltr" style={{ minInlineSize: `${formatClockDuration(ofMs).length}ch` }}>
      {formatClockDuration(ms, ofMs)}
    </span>
  )
}
