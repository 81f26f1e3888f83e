import { data, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, state, type Container, type Provider, type Ref } from '../../../core/state/container.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { GridProgramme } from '../../../database/epg_dao.ts'
import { appDatabase, readBeside } from '../../../platform/services.ts'
import { today } from '../../../ui/clock_time.ts'
import { visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { playlistProgrammeCount } from '../../library/application/playlist_counts.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { farthestGuideEnd, guideWindowAround, type GuideSpan, type TimeWindow } from './guide_window.ts'
import { activeGuideRevision } from './on_air.ts'

/** The hours that the guide shows. Whenever it is opened, they begin around now. */
export const guideWindowState = state<TimeWindow>('guideWindowState', () => guideWindowAround(new Date()))

/** Whether the guide shows only channels that have programmes in its window. */
export const epgOnlyFilterState = state('epgOnlyFilterState', false)

/**
 * From when to when a guide has programmes, at most 14 days ahead. Null for an empty guide. Read again each day and
 * after each complete refresh.
 */
export const guideSpan = keyed('guideSpan', (ref: Ref<Async<GuideSpan | null>>, playlistId: number) => {
  const { epgProgrammes } = ref.watch(appDatabase)
  ref.watch(today)
  const revision = ref.watch(activeGuideRevision(playlistId))
  if (revision.status !== 'data') return withLast(revision, ref.current())
  return fromPromise(ref, async () => {
    const span = await readBeside(epgProgrammes.findGuideSpan, [playlistId, farthestGuideEnd(new Date())])
    return span && { start: new Date(span.start * 1000), end: new Date(span.end * 1000) }
  })
})

/** Whether the selected playlist has no guide at all. Pages then use the guide's room for something else. */
export const lacksGuide = provider('lacksGuide', (ref: Ref<Async<boolean>>): Async<boolean> => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data') return withLast(playlist, ref.current())
  if (playlist.value === null) return data(true)
  const revision = ref.watch(activeGuideRevision(playlist.value))
  // Guides from earlier versions have no revision.
  const isUnnumbered = revision.status === 'data' && !revision.value
  const found = isUnnumbered ? ref.watch(playlistProgrammeCount(playlist.value)) : revision
  return found.status === 'data' ? data(!found.value) : withLast(found, ref.current())
})

/** Which programmes to read, with times in milliseconds. Only requests for exactly the same channels share one read. */
interface GridProgrammesKey {
  readonly playlistId: number
  /** The ids that guides use for the channels. */
  readonly channels: readonly string[]
  readonly from: number
  readonly until: number
}
export type ProgrammesByChannel = ReadonlyMap<string, readonly GridProgramme[]>

const gridProgrammes = keyed('gridProgrammes', (ref: Ref<Async<ProgrammesByChannel>>, key: GridProgrammesKey) => {
  const { playlistId, channels, from, until } = key
  const { epgProgrammes } = ref.watch(appDatabase)
  const revision = ref.watch(activeGuideRevision(playlistId))
  if (revision.status !== 'data') return withLast(revision, ref.current())
  return fromPromise(ref, async () => {
    const rows = await epgProgrammes.listGridWindow(playlistId, channels, new Date(from), new Date(until))
    const byChannel = Map.groupBy(rows, ({ providerChannelId }) => providerChannelId)
    return new Map([...byChannel].map(([channel, programmes]) => [channel, withoutOverlaps(programmes)]))
  })
})

/**
 * Ends each programme where the next one begins, if it would overlap that one. Of two that start together, only the
 * first stays. Expects the programmes sorted by start and id.
 */
export function withoutOverlaps<P extends { start: Date; stop: Date }>(programmes: readonly P[]): P[] {
  const apart = programmes.filter(({ start }, i) => start.getTime() !== programmes[i - 1]?.start.getTime())
  return apart.map((programme, i) => {
    const next = apart[i + 1]
    return next && next.start < programme.stop ? { ...programme, stop: next.start } : programme
  })
}

const blockSize = 20

/** The programmes of a list of channels, read some channels at a time, as the list is scrolled. */
export class GuideBlocks {
  readonly #channels: readonly ListedChannel[]
  readonly #window: TimeWindow
  readonly #blocks: Provider<Async<ProgrammesByChannel>>[] = []

  constructor(channels: readonly ListedChannel[], window: TimeWindow) {
    this.#channels = channels
    this.#window = window
  }

  /** The block with the programmes of the channel at `index`, or undefined beyond the list. */
  at(index: number): Provider<Async<ProgrammesByChannel>> | undefined {
    const block = Math.floor(index / blockSize)
    const first = this.#channels[block * blockSize]
    if (!first) return undefined
    return (this.#blocks[block] ??= gridProgrammes({
      playlistId: first.playlistId,
      channels: this.#channels
        .slice(block * blockSize, (block + 1) * blockSize)
        .map(({ providerStreamId }) => providerStreamId),
      from: this.#window.start.getTime(),
      until: this.#window.end.getTime(),
    }))
  }

  /** Reads the blocks again after a failure. */
  readAgain(c: Container) {
    for (const block of this.#blocks) if (block) c.invalidate(block)
  }

  /** The blocks before and after the one at `index`, to be read before the user has scrolled there. */
  around(index: number): Provider<Async<ProgrammesByChannel>>[] {
    return [this.at(index - blockSize), this.at(index + blockSize)].filter((block) => block !== undefined)
  }
}

const channelsWithProgrammes = keyed(
  'channelsWithProgrammes',
  (ref: Ref<Async<ReadonlySet<string>>>, key: { playlistId: number; from: number; until: number }) => {
    const { epgProgrammes } = ref.watch(appDatabase)
    const revision = ref.watch(activeGuideRevision(key.playlistId))
    if (revision.status !== 'data') return withLast(revision, ref.current())
    const args: [number, Date, Date] = [key.playlistId, new Date(key.from), new Date(key.until)]
    return fromPromise(ref, async () => new Set(await readBeside(epgProgrammes.selectChannelsWithProgrammes, args)))
  },
)

/** The channels that have a row in the guide. */
export const guideChannels = provider('guideChannels', (ref: Ref<Async<ListedChannel[]>>): Async<ListedChannel[]> => {
  const channels = ref.watch(visibleLiveChannels)
  const playlist = ref.watch(effectivePlaylistId)
  if (channels.status !== 'data' || playlist.status !== 'data' || playlist.value === null) return channels
  if (!ref.watch(epgOnlyFilterState)) return channels
  const { start, end } = ref.watch(guideWindowState)
  const wanted = { playlistId: playlist.value, from: start.getTime(), until: end.getTime() }
  const withProgrammes = ref.watch(channelsWithProgrammes(wanted))
  if (withProgrammes.status !== 'data') return withLast(withProgrammes, ref.current())
  return data(channels.value.filter(({ providerStreamId }) => withProgrammes.value.has(providerStreamId)))
})
