import type { ListedChannel } from '../../../database/channel_dao.ts'

type Numbered = Pick<ListedChannel, 'id' | 'sortOrder' | 'customNumber'>

/** Channels count from 1 in their stored order, until the user gives one a number: from then on only such numbers answer. */
export function findChannelByNumber<C extends Numbered>(channels: readonly C[], number: number): C | undefined {
  if (channels.some(({ customNumber }) => customNumber !== null)) {
    return channels.find(({ customNumber }) => customNumber === number)
  }
  return channels.toSorted((a, b) => a.sortOrder - b.sortOrder || a.id - b.id)[number - 1]
}
