import { useLayoutEffect, useRef, useSyncExternalStore, type ReactNode } from 'react'
import type { PicturePlayer } from '../application/picture_player.ts'
import styles from './player_picture.module.css'

/**
 * Shows the picture of a player or the preview, as large as the parent element. If another `PlayerPicture` of the same
 * player appears, the picture moves there and plays on.
 */
export function PlayerPicture({
  player,
  soundOnly,
}: {
  player: PicturePlayer
  /** Shown for radio, which has no picture. */
  soundOnly: ReactNode
}) {
  const place = useRef<HTMLDivElement>(null)
  // A layout effect moves the picture before the next frame, and before its old element is removed.
  useLayoutEffect(() => player.showIn(place.current!), [player])
  const isSoundOnly = useSyncExternalStore(player.listenSoundOnly, () => player.isSoundOnly)
  return (
    <>
      <div ref={place} className={styles.picture} data-picture />
      {isSoundOnly && soundOnly}
    </>
  )
}
