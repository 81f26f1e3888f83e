import type { CSSProperties, ReactNode } from 'react'
import { isRightToLeft } from '../focus/focus_zone.ts'
import { NetworkImage } from '../images/network_image.tsx'
import { FanStage } from './fan_stage.tsx'
import type { HeroArtLayout } from './hero_art_layout.ts'
import { HeroArtStage } from './hero_art_stage.tsx'
import styles from './poster_fan.module.css'
import { TiltedPosterCard } from './tilted_poster_card.tsx'
import { usePresent } from './use_present.ts'

const looks = {
  movies: { accent: '#452452', tint: '#ffd184', shade: undefined, warm: true, overlap: 0.32 },
  series: { accent: '#64f5dd', tint: '#64f5dd', shade: '#245443', warm: false, overlap: 0.5 },
}

/** How far each poster turns away, in radians. */
const tilts = [0, 0.32, 0.32, 0.42, 0.42]
const darkness = [0, 0.08, 0.08, 0.18, 0.18]

/**
 * Posters of movies or series, spread like a fan with the best in front. Without any posters it shows three empty
 * cards.
 */
export function PosterFan({
  section,
  posters,
  most = 5,
  layout,
  text,
  band,
}: {
  section: keyof typeof looks
  /** Addresses, the best first. Those beyond `most` replace posters that can't be loaded. */
  posters: readonly string[]
  most?: number
  layout: HeroArtLayout
  text: ReactNode
  band?: ReactNode
}) {
  const { accent, tint, shade, warm, overlap } = looks[section]
  const outwards = isRightToLeft() ? -1 : 1
  const [shown, onMissing] = usePresent(posters, most)
  return (
    <HeroArtStage
      layout={layout}
      art={{ kind: 'fan', count: shown.length || 3, overlap }}
      stage={<FanStage accent={accent} picture={shown[0]} shade={shade} warm={warm} />}
      text={text}
      band={band}
    >
      {(index, box) => (
        <TiltedPosterCard
          box={box}
          // The other posters stand to the right and left of the first one in turn.
          tilt={{ upright: tilts[index]! * (index % 2 === 1 ? outwards : -outwards) }}
          glow={index === 0 ? tint : `color-mix(in srgb, ${tint} 25%, transparent)`}
        >
          <div className={styles.poster} style={{ '--empty': accent } as CSSProperties}>
            <NetworkImage address={shown[index]} kind="art" onMissing={() => onMissing(shown[index]!)} />
            <div className={styles.dark} style={{ opacity: darkness[index] }} />
          </div>
        </TiltedPosterCard>
      )}
    </HeroArtStage>
  )
}
