import { valueOr } from '../../../core/state/async.ts'
import { provider } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { visibleLiveChannels } from './channel_lists.ts'

type Numbered = Pick<ListedChannel, 'id' | 'sortOrder' | 'customNumber'>

/**
 * The number that each channel answers to, by its id. They count from 1 in their stored order, until the user gives one a
 * number: from then on only such numbers answer.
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
