import type { CSSProperties } from 'react'
import { reduceAnimationsSetting } from '../../core/settings/app_settings.ts'
import { useWatch } from '../../core/state/react.tsx'
import { isRightToLeft } from '../focus/focus_zone.ts'
import { isWebImageAddress } from '../images/network_image.tsx'
import { BlurredCover } from './blurred_cover.tsx'
import { CrossFade } from './cross_fade.tsx'
import type { SectionAccent } from './section_accents.ts'
import styles from './section_ambient_backdrop.module.css'

/** What lies behind a page: frosted glass, the section's colour glowing through it, and art if there is some. */
export function SectionAmbientBackdrop({
  accent: { colour, x, y },
  art,
  frost,
}: {
  accent: SectionAccent
  /** Address of a picture, shown blurred. */
  art?: string | null
  frost?: 'liveTv'
}) {
  const wantsCalm = useWatch(reduceAnimationsSetting)
  const shownArt = wantsCalm || !art || !isWebImageAddress(art) ? '' : art
  const glow = {
    '--section': colour,
    '--glow-x': `${(isRightToLeft() ? 1 - x : x) * 100}%`,
    '--glow-y': `${y * 100}%`,
  } as CSSProperties
  return (
    <div className={styles.backdrop} aria-hidden>
      <div className={styles.frost} data-live-tv={frost === 'liveTv' || undefined} />
      <CrossFade id={shownArt} durationMs={700}>
        {shownArt && <BlurredCover address={shownArt} />}
      </CrossFade>
      <CrossFade id={colour + x + y} durationMs={600}>
        <div className={styles.glow} style={glow} />
      </CrossFade>
      <div className={styles.shade} />
    </div>
  )
}
