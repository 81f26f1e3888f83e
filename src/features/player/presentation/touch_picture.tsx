import { useWatch } from '../../../core/state/react.tsx'
import { useFocusRef } from '../../../ui/focus/react.tsx'
import { paneController } from '../../playback/application/players.ts'
import { PlayerPicture } from '../../playback/shared/player_picture.tsx'
import { useFingers } from './fingers.ts'
import { pictureGestures } from './picture_gestures.ts'
import { usePicturePress } from './picture_press.ts'
import type { PlayerPage } from './player_page.ts'
import { RadioCard } from './radio_card.tsx'
import styles from './player_screen.module.css'

/** A single picture that fingers can act on. It has the focus while no control, panel or list has. */
export function TouchPicture({ page }: { page: PlayerPage }) {
  const node = page.pictures[0]!
  const ref = useFocusRef<HTMLDivElement>(node)
  usePicturePress(page, node)
  const fingers = useFingers(pictureGestures(page))
  return (
    <div ref={ref} className={styles.picture} {...fingers}>
      <PlayerPicture
        player={useWatch(paneController(0))}
        soundOnly={<RadioCard session={page.split.main} paneId={0} />}
      />
    </div>
  )
}
