import { valueOr } from '../../../core/state/async.ts'
import type { Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { whenUserActs } from '../../../ui/focus/user_acts.ts'
import { activeLiveCategoryId, visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { findChannelByNumber } from '../../library/application/channel_numbers.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { lastWatchedChannelId } from '../../library/application/last_watched.ts'
import { focusedChannelId, pendingChannelFocus } from '../../playback/application/live_preview.ts'
import { categoryKey } from '../shared/category_key.ts'

const longestWaitMs = 3000
/**
 * How long to wait for the list of channels, in frames: the list needs some to be built, and a hidden window draws
 * none.
 */
const longestWaitFrames = 180

/**
 * Moves the focus to the channel that the player showed last, in its own category. If the player wasn't open, the focus
 * goes to the channel that had it before, or else to the one that was watched last. Returns a function that cancels the
 * move.
 */
export function focusLastChannel(c: Container): () => void {
  const run = untilUserActs()
  const shown = c.read(pendingChannelFocus)
  c.set(pendingChannelFocus, null)
  const find = async () => {
    const channels = await untilData(c, visibleLiveChannels, run.signal).catch(() => null) // the list shows the failure
    if (!channels) return
    const byId = (id: number | null | undefined) => channels.find((one) => one.id === id)
    const left = shown === null ? byId(c.read(focusedChannelId)) : undefined
    if (left) {
      const category = c.read(activeLiveCategoryId)
      // If the user has chosen another category since, the focus stays on the categories.
      if (category === null || category === left.categoryId) await focusChannel(c, left, category, run.signal)
      return
    }
    const channel = byId(shown) ?? byId(await untilData(c, lastWatchedChannelId, soon(run.signal)))
    if (channel) await focusChannel(c, channel, channel.categoryId, run.signal)
  }
  find()
    .catch(reportError)
    .finally(() => run.abort())
  return () => run.abort()
}

/** Moves the focus to the channel with this number, if need be in another category. False when there is none. */
export function focusChannelFromNumber(c: Container, number: number): boolean {
  const channel = findChannelByNumber(valueOr(c.read(visibleLiveChannels), []), number)
  if (!channel) return false
  const run = untilUserActs()
  focusChannel(c, channel, c.read(activeLiveCategoryId) === null ? null : channel.categoryId, run.signal)
    .catch(reportError)
    .finally(() => run.abort())
  return true
}

async function focusChannel(
  c: Container,
  { id, playlistId }: ListedChannel,
  categoryId: number | null,
  signal: AbortSignal,
) {
  if (signal.aborted) return
  selectLiveCategory(c, categoryId)
  const key = categoryKey(categoryId)
  const waiting = soon(signal)
  const list = await focusRegistry.waitForTarget('liveTv.channels', {
    guard: () => !waiting.aborted,
    accept: ({ config: { memoryKey } }) => memoryKey.ownerId === playlistId && memoryKey.subKey === key,
    maxFrames: longestWaitFrames,
  })
  if (!list || signal.aborted) return
  await list.requestFocus(String(id))
  const categories = focusRegistry.lookup('liveTv.categories')
  await categories?.config.reveal?.(categories.indexOfKey(key))
}

function untilUserActs(): AbortController {
  const run = new AbortController()
  run.signal.addEventListener(
    'abort',
    whenUserActs(() => run.abort()),
  )
  return run
}

const soon = (signal: AbortSignal) => AbortSignal.any([signal, AbortSignal.timeout(longestWaitMs)])
