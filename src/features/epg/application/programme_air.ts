import type { ListedChannel } from '../../../database/channel_dao.ts'

export type ProgramAirState = 'past' | 'live' | 'future'

/** `stop` is exclusive: at 20:30 sharp the next programme is on. */
export function airState({ start, stop }: { start: Date; stop: Date }, now: Date): ProgramAirState {
  return now < start ? 'future' : now < stop ? 'live' : 'past'
}

/** Whether the channel's archive still has a past programme. An archive with a duration of 0 has no limit. */
export function isCatchupAvailable(
  { tvArchive, tvArchiveDuration }: Pick<ListedChannel, 'tvArchive' | 'tvArchiveDuration'>,
  { start }: { start: Date },
  now: Date,
): boolean {
  return tvArchive && (tvArchiveDuration === 0 || start.getTime() >= now.getTime() - tvArchiveDuration)
}
