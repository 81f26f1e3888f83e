import { useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react'
import { isNarrowLandscape, isPhoneLayout } from '../../core/device/layout.ts'
import { sectionAccents } from '../backdrop/section_accents.ts'
import { classNames } from '../controls/class_names.ts'
import { PressableSurface } from '../controls/pressable_surface.tsx'
import type { FocusNode } from '../focus/focus_tree.ts'
import { Icon } from '../icons/icon.tsx'
import { isUpright, useLayoutMetrics } from '../layout/layout_metrics.tsx'
import { reducedMotion } from '../motion/motion.ts'
import { useLayout } from '../theme/screen.ts'
import type { HeroArtLayout } from './hero_art_layout.ts'
import styles from './section_content_tile.module.css'

export type ContentSection = 'live' | 'movies' | 'series'

const deepColours: Record<ContentSection, string> = { live: '#4a0d22', movies: '#1d1244', series: '#082619' }

export interface TileTexts {
  readonly title: string
  /** How many titles there are, or why there are none. */
  readonly meta: string
  readonly moreMeta?: string
}

/** How the art of a tile on an upright phone is laid out, for `LogoPlateStage` and `PosterFan`. */
export const uprightTileLayout: HeroArtLayout = {
  textWidthFraction: 0.5,
  maxLift: 0,
  artHeadroom: 0,
  stageBleed: { left: 16, top: 12, right: 16, bottom: 16 },
}

/** A large tile of the home hub: live TV, movies or series, with art from the user's own lists. */
export function SectionContentTile({
  section,
  texts,
  peers = [texts],
  art,
  entranceDelayMs = 0,
  label = texts.title,
  node,
  onSelect,
  onLongPress,
}: {
  section: ContentSection
  texts: TileTexts
  /** The texts of all tiles in the row: each tile keeps room for the longest. */
  peers?: readonly TileTexts[]
  /**
   * Draws the art. On an upright phone it gets the tile's text, to lay the art out around it; elsewhere it gets null.
   */
  art: (text: ReactNode) => ReactNode
  entranceDelayMs?: number
  label?: string
  node?: FocusNode
  onSelect: () => void
  onLongPress?: () => void
}) {
  const upright = useLayout(isUpright)
  const sideways = useLayout(isNarrowLandscape)
  const isPhone = useLayout(isPhoneLayout)
  const metrics = useLayoutMetrics()
  const entrance = useEntrance(entranceDelayMs)
  const besideThis = upright ? [] : peers
  const text = (
    <div className={styles.texts}>
      <div className={styles.slot}>
        {besideThis.map(({ title }, i) => (
          <span key={i} className={styles.title} aria-hidden>
            {title}
          </span>
        ))}
        <span className={styles.title} data-own>
          {sideways && <Icon name={section} size={20} className={styles.icon} />}
          {texts.title}
        </span>
      </div>
      <div className={styles.slot}>
        {besideThis.map((peer, i) => (
          <MetaLine key={i} texts={peer} />
        ))}
        <MetaLine texts={texts} isOwn />
      </div>
    </div>
  )
  return (
    <div ref={entrance} className={styles.entrance}>
      <PressableSurface
        highlight="own"
        node={node}
        label={label}
        onSelect={onSelect}
        onLongPress={onLongPress}
        pressIn
        className={styles.surface}
      >
        <div
          className={classNames(styles.card, (upright || sideways) && styles.compact)}
          style={
            {
              '--section': sectionAccents[section].colour,
              '--deep': deepColours[section],
              // How much the art grows under the focus. Posters may reach beyond the edges then, logos may not.
              '--zoom': section === 'live' ? 1.06 : 1.12,
              '--title-size': `${isPhone ? 23 : metrics.titleSize}px`,
              '--meta-size': `${metrics.tileMetaSize}px`,
              '--title-gap': `${metrics.tileTitleGap}px`,
              '--art-height': `${metrics.tileArtHeight}px`,
              '--inset': `${metrics.tileInsetTop}px ${metrics.tileInset}px ${metrics.tileInsetBottom}px`,
            } as CSSProperties
          }
        >
          {upright ? (
            <div className={styles.stage}>{art(text)}</div>
          ) : (
            <>
              <div className={styles.art}>
                <div className={styles.picture}>{art(null)}</div>
              </div>
              {text}
            </>
          )}
          <div className={styles.sheen} />
          <svg className={styles.ring} aria-hidden>
            <rect pathLength="1" />
          </svg>
        </div>
      </PressableSurface>
    </div>
  )
}

function MetaLine({ texts: { meta, moreMeta }, isOwn = false }: { texts: TileTexts; isOwn?: boolean }) {
  return (
    <span className={styles.meta} data-own={isOwn || undefined} aria-hidden={!isOwn}>
      {/* Names in another script keep their own direction and don't reorder the text beside them. */}
      <bdi>{meta}</bdi>
      {moreMeta !== undefined && (
        <>
          <span className={styles.separator} />
          <bdi>{moreMeta}</bdi>
        </>
      )}
    </span>
  )
}

/** Lets the tile rise into place once, not each time the page comes back. */
function useEntrance(delayMs: number) {
  const element = useRef<HTMLDivElement>(null)
  const hasEntered = useRef(false)
  useLayoutEffect(() => {
    if (hasEntered.current) return
    hasEntered.current = true
    if (reducedMotion() || 'lowTier' in document.documentElement.dataset) return
    element.current!.animate([{ opacity: 0, transform: 'translateY(18px)' }, {}], {
      duration: 900,
      delay: delayMs,
      easing: 'cubic-bezier(0, 0, 0.58, 1)',
      fill: 'backwards',
    })
  }, [delayMs])
  return element
}
