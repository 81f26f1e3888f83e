import { valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { channelPreview } from '../../playback/application/players.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { finishEditing } from '../application/channel_moves.ts'
import { selectedLiveCategoryId, selectLiveCategory } from '../../library/application/chosen_category.ts'
import { isEditing } from '../../library/application/edit_mode.ts'
import { focusedChannelId } from '../../playback/application/live_preview.ts'
import { focusLastChannel } from './live_focus.ts'

/** Starts what runs while live TV is in view. Returns a function that ends it. */
export function visitLiveTv(c: Container, { movesFocus }: { movesFocus: boolean }): () => void {
  const stops = [
    movesFocus ? focusLastChannel(c) : () => {},
    keepCategoryVisible(c),
    c.listen(effectivePlaylistId, () => {
      c.set(focusedChannelId, null)
      c.read(channelPreview).release()
      finishEditing(c)
    }),
    c.listen(isEditing, () => c.read(channelPreview).release()),
  ]
  return () => {
    for (const stop of stops) stop()
    // Ends the editing too. Otherwise all lists of the program would go on showing the hidden channels.
    finishEditing(c)
  }
}

/** When the chosen category is hidden, locked or gone, chooses the one after it, or else the one before. */
function keepCategoryVisible(c: Container): () => void {
  let known = valueOr(c.read(visibleLiveCategories), [])
  return c.listen(visibleLiveCategories, () => {
    const now = c.read(visibleLiveCategories)
    if (now.status !== 'data') return
    const chosen = known.findIndex(({ id }) => id === c.read(selectedLiveCategoryId))
    const isLeft = ({ id }: { id: number }) => now.value.some((category) => category.id === id)
    if (chosen >= 0 && !isLeft(known[chosen]!)) {
      const neighbour = known.slice(chosen).find(isLeft) ?? known.slice(0, chosen).findLast(isLeft)
      selectLiveCategory(c, neighbour?.id ?? null)
    }
    known = now.value
  })
}
