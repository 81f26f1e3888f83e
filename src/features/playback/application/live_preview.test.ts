/*
 * Checks on a fake clock which channel `shownChannel` picks as focus, preview and category change.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { data } from '../../../core/state/async.ts'
import { Container, state } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { channelPreviewState } from './players.ts'
import { categoryChannels, visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { lastWatchedChannelId } from '../../library/application/last_watched.ts'
import { focusedChannelId, shownChannel } from './live_preview.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const playing = { status: 'playing', message: null } as const

test('the pane follows the focus once that rests, and stays with the channel that plays', () => {
  const all = [1, 2, 3, 4, 5].map((id) => ({ id }) as ListedChannel)
  // Channel 5 is missing from the category, so it can be found only among all visible channels.
  const listed = state('listed', data(all.slice(0, 4)))
  const previewed = state<number | null>('previewed', null)
  const c = new Container()
    .override(visibleLiveChannels, () => data(all))
    .override(categoryChannels, (ref) => ref.watch(listed))
    .override(lastWatchedChannelId, () => data(2))
    .override(channelPreviewState, (ref) => ({ ...playing, channelId: ref.watch(previewed) }))
  // Keeps the provider alive between reads, along with its timer.
  c.listen(shownChannel, () => {})
  const shown = () => c.read(shownChannel)?.id
  expect(shown()).toBe(2)

  for (const id of [1, 3, 4]) {
    c.set(focusedChannelId, id)
    // One millisecond short of the 220 needed, and each new focus starts the wait again.
    vi.advanceTimersByTime(219)
  }
  expect(shown()).toBe(2)
  vi.advanceTimersByTime(1)
  expect(shown()).toBe(4)

  c.set(previewed, 5)
  expect(shown()).toBe(5)
  c.set(focusedChannelId, 1)
  // While a preview plays, a change of focus starts no timer at all.
  vi.advanceTimersByTime(1000)
  expect(shown()).toBe(5)

  // The user goes to another category, in which no row has had the focus yet.
  c.set(previewed, null)
  // The list is now 2 to 5. The focus is still on 1, which isn't in it, so the first row, 2, is
  // shown.
  c.set(listed, data(all.slice(1)))
  vi.advanceTimersByTime(220)
  expect(shown()).toBe(2)
  c.dispose()
})
