import type { ListedChannel } from '../../../database/channel_dao.ts'

/** 1 leads to the next channel of the list, -1 to the one before. */
export type ZapStep = 1 | -1

type Place = Pick<ListedChannel, 'id' | 'categoryId'>

/**
 * Finds the next or previous channel in the list, which begins again at its end. A channel that was hidden or locked
 * while it plays has the neighbours of its last place in the list. From a channel that was never in the list, this
 * leads to the first or last one. Null when the list is empty.
 */
export function neighbourOf(
  playing: Place | null,
  step: ZapStep,
  channels: readonly ListedChannel[],
  { lastStoodIn, staysInCategory }: { lastStoodIn: readonly ListedChannel[]; staysInCategory: boolean },
): ListedChannel | null {
  const placeIn = (list: readonly ListedChannel[]) => list.findIndex(({ id }) => id === playing?.id)
  const isGone = placeIn(channels) < 0
  const list = isGone && placeIn(lastStoodIn) >= 0 ? lastStoodIn : channels
  const left = list === channels ? null : new Set(channels.map(({ id }) => id))
  const category = staysInCategory ? (playing?.categoryId ?? null) : null
  const from = placeIn(list)
  let nearest: ListedChannel | null = null
  for (let i = 1; i <= list.length; i++) {
    const channel = list.at((from < 0 && step < 0 ? -i : from + step * i) % list.length)!
    if (left?.has(channel.id) === false) continue
    if (category === null || channel.categoryId === category) return channel
    nearest ??= channel
  }
  // No channel of the category is left.
  return nearest
}
