import { useWatch } from '../../../core/state/react.tsx'
import { isCasting } from '../../playback/application/casting.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import { CastingPanel } from './casting_panel.tsx'
import { usePaneStatus } from './pane_status.ts'
import type { PlayerPage } from './player_page.ts'
import { runStatusAction } from './status_actions.ts'
import { PlayerStatusPanel } from './status_panel.tsx'

/** Stands in for a single picture: what a receiver plays, or why there is none. */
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
  if (useWatch(isCasting)) return <CastingPanel backLabel={backLabel} onBack={() => page.leave()} />
  return status && <PlayerStatusPanel content={status} onAction={(id) => runStatusAction(page, id, status)} />
}
