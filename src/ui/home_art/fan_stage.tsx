import type { CSSProperties } from 'react'
import { NetworkImage } from '../images/network_image.tsx'
import styles from './fan_stage.module.css'

/** The background of the art on an upright phone's card: dark, with the first picture blurred, and coloured light. */
export function FanStage({
  accent,
  picture,
  shade,
  warm = false,
  wall = false,
}: {
  accent: string
  picture?: string
  /** The CSS background that colours the picture. */
  shade?: string
  /** Makes the light golden. */
  warm?: boolean
  /** Shows a wall of lit screens in place of a picture. */
  wall?: boolean
}) {
  return (
    <div
      className={styles.stage}
      style={{ '--light': accent, '--warmth': warm ? '#ffd184' : accent } as CSSProperties}
      aria-hidden
    >
      {picture && (
        <div className={styles.picture}>
          <NetworkImage address={picture} kind="art" />
          {shade && <div className={styles.shade} style={{ background: shade }} />}
        </div>
      )}
      {wall && <TileWall />}
      <div className={styles.wash} />
    </div>
  )
}

function TileWall() {
  return (
    <svg className={styles.wall} viewBox="0 0 100 100" preserveAspectRatio="none">
      {tiles.map(({ x, y, width, height, colour, opacity }, i) => (
        <rect key={i} x={x} y={y} width={width} height={height} rx="0.8" fill={colour} opacity={opacity} />
      ))}
    </svg>
  )
}

const tileColours = ['#3f6bff', '#3fc6ff', '#8a5cff', '#5a8cff']

/** Seven columns of four tiles, each column wider and brighter than the one before. */
const tiles = Array.from({ length: 7 }, (_, column) => {
  const weight = (i: number) => 1 + (0.8 * i) / 6
  const before = Array.from({ length: column }, (__, i) => weight(i)).reduce((sum, one) => sum + one, 0)
  const x = 34 + (66 * before) / 9.8
  const width = (66 * weight(column)) / 9.8
  const height = 50 * ((0.38 * weight(column)) / 1.8 + 0.62)
  const top = 2 + 0.3 * (x - 34) - 0.15 * height
  return Array.from({ length: 4 }, (__, row) => ({
    x: x + 0.5,
    y: top + (row * height) / 4 + 0.7,
    width: width - 1,
    height: height / 4 - 1.4,
    colour: tileColours[(3 * column + 5 * row) % 4]!,
    opacity: 0.42 * ((0.7 * column) / 6 + 0.3),
  }))
}).flat()
