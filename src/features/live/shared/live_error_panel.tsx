import { FailedPanel } from '../../../ui/controls/failed_panel.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { readLiveListsAgain } from '../../library/application/channel_lists.ts'

export function LiveErrorPanel(props: { error: unknown; node?: FocusNode; autofocus?: boolean }) {
  return <FailedPanel {...props} readAgain={readLiveListsAgain} />
}
