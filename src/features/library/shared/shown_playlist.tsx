import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { classNames } from '../../../ui/controls/class_names.ts'
import { effectivePlaylist, playlistList } from '../application/playlist_state.ts'
import styles from './shown_playlist.module.css'

/** The name of the playlist whose content the page shows, if there are several playlists. */
export function ShownPlaylist({ className }: { className?: string }) {
  const isOneOfSeveral = useWatch(playlistList, (list) => valueOr(latestOf(list), []).length > 1)
  const playlist = useWatch(effectivePlaylist)
  if (!isOneOfSeveral || !playlist) return null
  return (
    <div className={classNames(styles.name, className)} dir="auto">
      {playlist.name}
    </div>
  )
}
