import { memo, type CSSProperties, type ReactNode } from 'react'
import { NetworkImage } from '../images/network_image.tsx'
import { useLayoutMetrics } from '../layout/layout_metrics.tsx'
import { HeroArtRotator } from './hero_art_rotator.tsx'
import { LiveLogoWall } from './live_logo_wall.tsx'
import type { ChannelLogo } from './logo_places.ts'
import styles from './tile_art.module.css'
import { usePresent } from './use_present.ts'

// The art of the home hub's three tiles, except on upright phones. It takes its colour from `--section`. The parts are
// memoised, since the hub renders with each move of the focus.

export const LiveTileArt = memo(function LiveTileArt({ channels }: { channels: readonly ChannelLogo[] }) {
  return (
    <TileArt className={styles.live}>
      {channels.length > 0 ? <LiveLogoWall channels={channels} /> : <ChannelSkeleton />}
      <div className={styles.line} />
    </TileArt>
  )
})

const movieStrengths = [0.9, 0.55, 0.7, 0.45, 0.8, 0.5, 0.65, 0.4]

/** Gets more posters than it shows: the spare ones replace those that can't be loaded. */
export const MoviesTileArt = memo(function MoviesTileArt({ posters }: { posters: readonly string[] }) {
  const [shown, onMissing] = usePresent(posters, movieStrengths.length)
  return (
    <TileArt className={styles.movies}>
      {movieStrengths.map((strength, i) => (
        <div key={i} className={styles.poster}>
          <NetworkImage
            address={shown[i]}
            kind="art"
            placeholder={<AccentPlaceholderCard strength={strength} />}
            onMissing={() => onMissing(shown[i]!)}
          />
        </div>
      ))}
    </TileArt>
  )
})

const seriesStrengths = [0.55, 0.35, 0.22]
const mostInRow = 6

/** Shows the pictures of `lead` large, one after the other, and those of `row` small below. */
export const SeriesTileArt = memo(function SeriesTileArt({
  lead,
  row,
}: {
  lead: readonly string[]
  row: readonly string[]
}) {
  const [small, onMissing] = usePresent(row, mostInRow)
  return (
    <TileArt className={styles.series}>
      {lead.length > 0 ? <HeroArtRotator pictures={lead} /> : <SeriesSkeleton />}
      <div className={styles.row} data-wide={lead.length === 0 || undefined}>
        {Array.from({ length: small.length || 3 }, (_, i) => (
          <div key={i} className={styles.still} style={{ '--strength': seriesStrengths[i] ?? 0.22 } as CSSProperties}>
            <NetworkImage address={small[i]} kind="art" position="50% 15%" onMissing={() => onMissing(small[i]!)} />
          </div>
        ))}
      </div>
    </TileArt>
  )
})

function TileArt({ className, children }: { className: string | undefined; children: ReactNode }) {
  const { artPadding, artGap } = useLayoutMetrics()
  return (
    <div
      className={className}
      style={{ '--gap': `${artGap}px`, '--unit': `${artPadding / 22}px`, padding: artPadding } as CSSProperties}
      aria-hidden
    >
      {children}
    </div>
  )
}

/** Shown in place of a poster: two lines, like text, on the section's colour. */
function AccentPlaceholderCard({ strength }: { strength: number }) {
  return (
    <div className={styles.placeholder} style={{ '--strength': strength } as CSSProperties}>
      <span />
      <span />
    </div>
  )
}

function ChannelSkeleton() {
  return (
    <div className={styles.channels}>
      {Array.from({ length: 8 }, (_, i) => (
        <span key={i} />
      ))}
    </div>
  )
}

function SeriesSkeleton() {
  return (
    <div className={styles.bars}>
      <span />
      <span />
      <span />
    </div>
  )
}
