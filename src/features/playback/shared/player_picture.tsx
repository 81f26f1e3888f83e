import { useLayoutEffect, useRef } from 'react'
import type { PicturePlayer } from '../application/picture_player.ts'
import styles from './player_picture.module.css'

/** The picture of a player or of the preview, as large as its parent. It moves to the newest place without a break. */
export function PlayerPicture({ player }: { player: PicturePlayer }) {
  const place = useRef<HTMLDivElement>(null)
  // Before the next frame, and before an old place is gone.
  useLayoutEffect(() => player.showIn(place.current!), [player])
  return <div ref={place} className={styles.picture} data-picture />
}
