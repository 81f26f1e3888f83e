import type { Container } from '../../../core/state/container.ts'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { finishEditing } from '../application/channel_moves.ts'

export const editStripZone = 'liveTv.edit'
export const markedBarZone = 'liveTv.marked'

/**
 * Ends editing when the user leaves it. First moves the focus from the tools to the list, since the tools disappear.
 */
export function leaveEditing(c: Container) {
  const isInTools = [editStripZone, markedBarZone].some((zone) => focusRegistry.lookup(zone)?.regionNode.hasFocus)
  if (isInTools) focusRegistry.backToZone('liveTv.channels').catch(reportError)
  finishEditing(c)
}
