import { mapData, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, type Ref } from '../../../core/state/container.ts'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import type { ChannelProgramme, GridProgramme } from '../../../database/epg_dao.ts'
import { appDatabase, fromDatabase } from '../../../platform/services.ts'
import { airState } from './programme_air.ts'

/** Names a channel in the way guides do: `providerChannelId` is the `providerStreamId` of the channel's row. */
export interface CurrentProgramKey {
  playlistId: number
  providerChannelId: string
}

/** The revision of the guide that readers use. Changes once when a refresh is complete, not with each written batch. */
export const activeGuideRevision = keyed('activeGuideRevision', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.epgProgrammes.selectActiveRevision, [playlistId]),
)

const hourMs = 60 * 60 * 1000

const currentHour = provider('currentHour', (ref) => Math.floor(ref.watch(minuteClock).getTime() / hourMs), {
  keepMs: 0,
})

/**
 * A channel's programmes from an hour ago to six hours ahead. Read again each hour, or they would run out on a channel
 * that is left on for an evening.
 */
const programmesAround = keyed('programmesAround', (ref: Ref<Async<ChannelProgramme[]>>, key: CurrentProgramKey) => {
  const from = ref.watch(currentHour) * hourMs - hourMs
  const { epgProgrammes } = ref.watch(appDatabase)
  const revision = ref.watch(activeGuideRevision(key.playlistId))
  if (revision.status !== 'data') return withLast(revision, ref.current())
  const window = [new Date(from), new Date(from + 8 * hourMs)] as const
  return fromPromise(ref, () => epgProgrammes.listChannelWindow(key.playlistId, key.providerChannelId, ...window))
})

/** The programme that is on, or null when the guide has none for this moment. */
export const watchCurrentProgramme = keyed(
  'watchCurrentProgramme',
  (ref, key: CurrentProgramKey): Async<ChannelProgramme | null> => {
    const now = ref.watch(minuteClock)
    return mapData(ref.watch(programmesAround(key)), (programmes) => programmeOnAir(programmes, now) ?? null)
  },
)

/** The next three programmes of a channel. */
export const watchUpcomingProgrammes = keyed(
  'watchUpcomingProgrammes',
  (ref, key: CurrentProgramKey): Async<ChannelProgramme[]> => {
    const now = ref.watch(minuteClock)
    return mapData(ref.watch(programmesAround(key)), (all) => all.filter(({ start }) => start > now).slice(0, 3))
  },
)

/** The programme that is on, for the rows of a list. The database gets one question for many rows. */
export const nowPlayingByChannel = keyed(
  'nowPlayingByChannel',
  (ref, key: CurrentProgramKey): Async<GridProgramme | null> => {
    const now = ref.watch(minuteClock)
    return mapData(ref.watch(programmesThisHour(key)), (programmes) => programmeOnAir(programmes, now) ?? null)
  },
)

const programmesThisHour = keyed('programmesThisHour', (ref: Ref<Async<GridProgramme[]>>, key: CurrentProgramKey) => {
  const hour = ref.watch(currentHour)
  const asked = ref.watch(askedTogether)
  const revision = ref.watch(activeGuideRevision(key.playlistId))
  if (revision.status !== 'data') return withLast(revision, ref.current())
  return fromPromise(ref, async () => (await asked(key, hour)).get(key.providerChannelId) ?? [])
})

type ProgrammesByChannel = ReadonlyMap<string, GridProgramme[]>

/** Joins the questions for single channels that come in the same moment into one query. */
const askedTogether = provider('askedTogether', (ref) => {
  const { epgProgrammes } = ref.watch(appDatabase)
  const open = new Map<string, { channels: string[]; answer: Promise<ProgrammesByChannel> }>()
  return ({ playlistId, providerChannelId }: CurrentProgramKey, hour: number): Promise<ProgrammesByChannel> => {
    const group = `${playlistId} ${hour}`
    let question = open.get(group)
    if (!question) {
      const channels: string[] = []
      const ask = async () => {
        await Promise.resolve()
        open.delete(group)
        const [from, until] = [new Date(hour * hourMs), new Date((hour + 1) * hourMs)]
        const programmes = await epgProgrammes.listGridWindow(playlistId, channels, from, until)
        return Map.groupBy(programmes, (programme) => programme.providerChannelId)
      }
      question = { channels, answer: ask() }
      open.set(group, question)
    }
    question.channels.push(providerChannelId)
    return question.answer
  }
})

function programmeOnAir<P extends { start: Date; stop: Date }>(programmes: readonly P[], now: Date) {
  return programmes.find((programme) => airState(programme, now) === 'live')
}
