import { useLayoutEffect, useRef, useSyncExternalStore, type ReactNode } from 'react'
import type { PicturePlayer } from '../application/picture_player.ts'
import styles from './player_picture.module.css'

/** The picture of a player or of the preview, as large as its parent. It moves to the newest place without a break. */
export function PlayerPicture({
  player,
  soundOnly,
}: {
  player: PicturePlayer
  /** Stands there for radio. */
  soundOnly: ReactNode
}) {
  const place = useRef<HTMLDivElement>(null)
  // Before the next frame, and before an old place is gone.
  useLayoutEffect(() => player.showIn(place.current!), [player])
  const isSoundOnly = useSyncExternalStore(player.listenSoundOnly, () => player.isSoundOnly)
  return (
    <>
      <div ref={place} className={styles.picture} data-picture />
      {isSoundOnly && soundOnly}
    </>
  )
}
