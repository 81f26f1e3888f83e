import type { CSSProperties, ReactNode } from 'react'
import type { Size } from './hero_art_layout.ts'
import styles from './tilted_poster_card.module.css'

/**
 * How a card is turned, in radians: about its upright axis, about the axis across it, and within its own plane. A
 * positive `upright` moves the right edge away from the viewer.
 */
interface Tilt {
  readonly upright?: number
  readonly across?: number
  readonly inPlane?: number
}

/** A card that stands turned in its box, on a floor that may mirror it. */
export function TiltedPosterCard({
  box,
  tilt,
  glow,
  aspect = 2 / 3,
  eyeDistance = 143,
  radius = 3,
  reflects = true,
  children,
}: {
  box: Size
  tilt: Tilt
  /** The colour of the card's edge and of its light. */
  glow: string
  /** The card's width divided by its height. Without it the card takes the shape of the box. */
  aspect?: number | null
  /** How near the viewer's eye is, in pixels. The nearer, the more askew the card looks. */
  eyeDistance?: number
  radius?: number
  reflects?: boolean
  children: ReactNode
}) {
  const room = { width: box.width - 2 * edge, height: box.height - 2 * edge }
  if (Math.min(box.width, box.height) <= 2 * edge) return null
  const card = { width: box.height * (aspect ?? room.width / room.height), height: box.height }
  const reflection = Math.min(32, 0.2 * box.height)
  return (
    <div
      className={styles.card}
      data-reflects={reflects || undefined}
      style={
        {
          '--glow': glow,
          '--radius': `${radius}px`,
          '--unreflected': `${100 - (100 * reflection) / box.height}%`,
          width: card.width,
          height: card.height,
          transform: fitTiltedTransform(card, room, eyeDistance, tilt),
        } as CSSProperties
      }
    >
      {children}
    </div>
  )
}

/** Pixels that stay free on every side, for the card's glow. */
const edge = 1.5

/**
 * Makes the CSS transform that turns a card about its centre and fits the result into the room, standing on its floor.
 */
function fitTiltedTransform(
  card: Size,
  room: Size,
  eyeDistance: number,
  { upright = 0, across = 0, inPlane = 0 }: Tilt,
): string {
  const corners = [-1, 1].flatMap((x) =>
    [-1, 1].map((y) => turn({ x: (x * card.width) / 2, y: (y * card.height) / 2 }, { upright, across, inPlane })),
  )
  const seen = corners.map(({ x, y, z }) => {
    const nearness = eyeDistance / (eyeDistance - z)
    return { x: x * nearness, y: y * nearness }
  })
  const xs = seen.map(({ x }) => x)
  const ys = seen.map(({ y }) => y)
  const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]
  const scale = Math.min(room.width / (right - left), room.height / (bottom - top))
  const moveX = edge + room.width / 2 - card.width / 2 - (scale * (left + right)) / 2
  const moveY = edge + room.height - card.height / 2 - scale * bottom
  return `translate(${px(moveX)}, ${px(moveY)}) scale(${scale.toFixed(4)}) perspective(${eyeDistance}px) rotateY(${upright}rad) rotateX(${across}rad) rotate(${inPlane}rad)`
}

const px = (value: number) => `${value.toFixed(2)}px`

/** Turns a point as the CSS transform does: first in the card's plane, then across, then upright. */
function turn({ x, y }: { x: number; y: number }, { upright, across, inPlane }: Required<Tilt>) {
  const x1 = x * Math.cos(inPlane) - y * Math.sin(inPlane)
  const y1 = x * Math.sin(inPlane) + y * Math.cos(inPlane)
  const [y2, z2] = [y1 * Math.cos(across), y1 * Math.sin(across)]
  return {
    x: x1 * Math.cos(upright) + z2 * Math.sin(upright),
    y: y2,
    z: z2 * Math.cos(upright) - x1 * Math.sin(upright),
  }
}
