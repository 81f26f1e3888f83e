import { valueOr } from '../../../core/state/async.ts'
import { provider } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { visibleLiveChannels } from './channel_lists.ts'

type Numbered = Pick<ListedChannel, 'id' | 'sortOrder' | 'customNumber'>

/**
 * The number of each channel, by its id. Channels are numbered from 1 in their stored order. Once the user gives a
 * channel a number, only his own numbers count.
 */
function buildChannelNumberMap(channels: readonly Numbered[]): ReadonlyMap<number, number> {
  const own = channels.flatMap(({ id, customNumber }) => (customNumber === null ? [] : [[id, customNumber] as const]))
  if (own.length > 0) return new Map(own)
  return new Map(channels.toSorted((a, b) => a.sortOrder - b.sortOrder || a.id - b.id).map(({ id }, i) => [id, i + 1]))
}

export const channelNumberMap = provider('channelNumberMap', (ref) =>
  buildChannelNumberMap(valueOr(ref.watch(visibleLiveChannels), [])),
)

export function findChannelByNumber<C extends Numbered>(channels: readonly C[], number: number): C | undefined {
  const numbers = buildChannelNumberMap(channels)
  return channels.find(({ id }) => numbers.get(id) === number)
}
