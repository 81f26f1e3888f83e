import { isNarrowLayout, isTvLayout } from '../../../core/device/layout.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { useFocusRef } from '../../../ui/focus/react.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { PlayerPicture } from '../../playback/shared/player_picture.tsx'
import { useFingers } from './fingers.ts'
import { pictureGestures } from './picture_gestures.ts'
import type { PlayerPage } from './player_page.ts'
import styles from './player_screen.module.css'

/** The picture under the fingers. It has the focus while nothing else is asked for. */
export function TouchPicture({ node, page }: { node: FocusNode; page: PlayerPage }) {
  const ref = useFocusRef<HTMLDivElement>(node)
  const layout = useLayout((screen) =>
    isTvLayout(screen) ? 'television' : isNarrowLayout(screen) ? 'phone' : 'tablet',
  )
  const fingers = useFingers(pictureGestures({ ...page, layout }))
  return (
    <div ref={ref} className={styles.picture} {...fingers}>
      <PlayerPicture player={page.player} />
    </div>
  )
}
