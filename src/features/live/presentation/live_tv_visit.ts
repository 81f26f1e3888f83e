import { valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { channelPreview } from '../../player/application/players.ts'
import { effectivePlaylistId } from '../../playlists/application/playlist_state.ts'
import { visibleLiveCategories, visibleLiveChannels } from '../application/channel_lists.ts'
import { selectedLiveCategoryId, selectLiveCategory } from '../application/chosen_category.ts'
import { lastWatchedChannelId } from '../application/last_watched.ts'
import { focusedChannelId } from '../application/live_preview.ts'
import { categoryKey } from './category_key.ts'

/** What goes on by itself while live TV is in view. Gives the way out. */
export function visitLiveTv(c: Container, { movesFocus }: { movesFocus: boolean }): () => void {
  const arrival = movesFocus ? focusLastWatched(c) : null
  const stopCategories = keepCategoryVisible(c)
  const stopPlaylist = c.listen(effectivePlaylistId, () => {
    c.set(focusedChannelId, null)
    c.read(channelPreview).release()
  })
  return () => {
    arrival?.abort()
    stopCategories()
    stopPlaylist()
    c.read(channelPreview).release()
  }
}

const longestWaitMs = 3000
const longestWaitFrames = 180

/** The focus goes to the channel watched last, in its own category, unless the user is quicker. */
function focusLastWatched(c: Container): AbortController {
  const run = new AbortController()
  const { signal } = run
  for (const event of ['keydown', 'pointerdown'])
    window.addEventListener(event, () => run.abort(), { capture: true, signal })
  const soon = () => AbortSignal.any([signal, AbortSignal.timeout(longestWaitMs)])
  const find = async () => {
    const id = await untilData(c, lastWatchedChannelId, soon())
    const channels = id && (await untilData(c, visibleLiveChannels, soon()))
    const channel = channels && channels.find((one) => one.id === id)
    if (!channel || signal.aborted) return
    await focusChannel(c, channel, signal)
  }
  find()
    .catch(reportError)
    .finally(() => run.abort())
  return run
}

/** In its category, which both columns then show. */
export async function focusChannel(
  c: Container,
  { id, playlistId, categoryId }: { id: number; playlistId: number; categoryId: number | null },
  signal: AbortSignal,
) {
  selectLiveCategory(c, categoryId)
  const key = categoryKey(categoryId)
  const quick = AbortSignal.any([signal, AbortSignal.timeout(longestWaitMs)])
  const list = await focusRegistry.waitForTarget('liveTv.channels', {
    guard: () => !quick.aborted,
    accept: ({ config: { memoryKey } }) => memoryKey.ownerId === playlistId && memoryKey.subKey === key,
    maxFrames: longestWaitFrames,
  })
  if (!list || signal.aborted) return
  await list.requestFocus(String(id))
  const categories = focusRegistry.lookup('liveTv.categories')
  await categories?.config.reveal?.(categories.indexOfKey(key))
}

/** When the chosen category is hidden, locked or gone, the one behind it takes its place, or else the one before. */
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
