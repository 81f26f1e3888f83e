import { useLayoutEffect, useRef, type RefObject } from 'react'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { reducedMotion, standardMotion } from '../../../ui/motion/motion.ts'
import { useNavigator, usePage } from '../../../ui/navigation/page.ts'

interface Departure {
  readonly movieId: number
  /** The address of the page that shows the tile. */
  readonly location: string
  readonly poster: DOMRect
}

let departure: Departure | null = null

/** Notes the pressed tile before the film's page opens, so that the poster can fly from there. */
export function departFrom(tile: FocusNode, movieId: number, location: string) {
  departure = { movieId, location, poster: tile.element!.firstElementChild!.getBoundingClientRect() }
}

/** Lets the poster on a film's page fly in from the tile that was pressed, and back when the page closes. */
export function usePosterFlight(movieId: number | null): RefObject<HTMLDivElement | null> {
  const poster = useRef<HTMLDivElement>(null)
  const cameFrom = useRef<Departure>(null)
  const navigator = useNavigator()
  const { isCurrent } = usePage()
  useLayoutEffect(() => {
    if (departure && departure.movieId === movieId) {
      cameFrom.current = departure
      fly(poster.current!, departure.poster, 'here')
    }
    departure = null
  }, [movieId])
  useLayoutEffect(() => {
    const tile = cameFrom.current
    if (!isCurrent && tile?.location === navigator.location) fly(poster.current!, tile.poster, 'back')
  }, [isCurrent, navigator])
  return poster
}

function fly(poster: HTMLElement, tile: DOMRect, way: 'here' | 'back') {
  if (reducedMotion()) return
  // The page itself is still moving, so this works out where the poster will stand in the end.
  const page = poster.closest('[data-place]')!
  const moving = page.getBoundingClientRect()
  const still = page.parentElement!.getBoundingClientRect()
  const scale = still.width / moving.width
  const now = poster.getBoundingClientRect()
  const width = now.width * scale
  const height = now.height * scale
  const x = tile.x + tile.width / 2 - (still.x + (now.x - moving.x) * scale + width / 2)
  const y = tile.y + tile.height / 2 - (still.y + (now.y - moving.y) * scale + height / 2)
  const onTile = `translate(${(x / width) * 100}%, ${(y / height) * 100}%) scale(${tile.width / width})`
  const transform = way === 'here' ? [onTile, 'none'] : ['none', onTile]
  // Takes as long as the motion of the page itself.
  const duration = way === 'here' ? 320 : 220
  poster.animate({ transform }, { duration, easing: standardMotion.emphasisedCurve })
}
