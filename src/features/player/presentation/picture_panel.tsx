import { useWatch } from '../../../core/state/react.tsx'
import { isCasting } from '../../playback/application/casting.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import { paneState } from '../../playback/application/players.ts'
import { CastingPanel } from './casting_panel.tsx'
import { usePaneStatus } from './pane_status.ts'
import type { PlayerPage } from './player_page.ts'
import { runStatusAction } from './status_actions.ts'
import { PlayerStatusPanel } from './status_panel.tsx'

/** Replaces a single picture: tells what a receiver plays, or why there is no picture. */
export function PicturePanel({
  page,
  source,
  backLabel,
}: {
  page: PlayerPage
  source: PlaybackSource | null
  backLabel: string
}) {
  const status = usePaneStatus(0, source, { kind: page.kind, backLabel })
  const contentId = useWatch(paneState(0), (state) => ('contentId' in state ? state.contentId : 0))
  const { lastRemedy } = page
  if (useWatch(isCasting)) return <CastingPanel backLabel={backLabel} onBack={() => page.leave()} />
  return (
    status && (
      <PlayerStatusPanel
        content={status}
        lastAction={lastRemedy?.contentId === contentId ? lastRemedy.action : null}
        onAction={(action) => {
          page.lastRemedy = { contentId, action }
          runStatusAction(page, action, status)
        }}
      />
    )
  )
}
