import { data, latestOf, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, state, type Ref } from '../../../core/state/container.ts'
import { minuteClock } from '../../../core/state/minute_clock.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import { appDatabase, readBeside } from '../../../platform/services.ts'
import { playlistChannelCount } from '../../library/application/playlist_counts.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { guideRefreshingPlaylists } from './epg_refresh_state.ts'
import { guideSpan } from './guide_programmes.ts'
import { activeGuideRevision } from './on_air.ts'
import { guideProblem } from './source_errors.ts'

/** The share of a playlist's channels that have a guide, from 0 to 1. Null when it has no channels. */
const guideCoverage = keyed('guideCoverage', (ref: Ref<Async<number | null>>, playlistId: number) => {
  const { epgProgrammes } = ref.watch(appDatabase)
  const total = ref.watch(playlistChannelCount(playlistId))
  const revision = ref.watch(activeGuideRevision(playlistId))
  for (const state of [total, revision]) if (state.status !== 'data') return withLast(state, ref.current())
  if (total.status !== 'data' || total.value === 0) return data(null)
  return fromPromise(ref, async () => {
    const matched = await readBeside(epgProgrammes.countMatchedChannels, [playlistId])
    return matched / total.value
  })
})

/** The playlists whose notice about missing guides was dismissed. Forgotten when the program ends. */
export const dismissedCoverageNotices = state<ReadonlySet<number>>('dismissedCoverageNotices', new Set())

export interface MissingGuide {
  playlistId: number
  /** The share of the channels that have a guide, from 0 to 1. */
  share: number
  /** What went wrong at the last refresh, or null. */
  problem: Error | null
}

/** Set when less than half of the selected playlist's channels have a guide, or when the guide has run out. */
export const coverageToTell = provider('coverageToTell', (ref): MissingGuide | null => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data' || playlist.value === null) return null
  const playlistId = playlist.value
  if (ref.watch(dismissedCoverageNotices).has(playlistId) || ref.watch(guideRefreshingPlaylists).has(playlistId)) {
    return null
  }
  const share = ref.watch(guideCoverage(playlistId))
  if (share.status !== 'data' || share.value === null) return null
  const problem = ref.watch(guideProblem(playlistId))
  const isMissing = share.value < 0.5 || (problem && hasRunOut(ref, playlistId))
  return isMissing ? { playlistId, share: share.value, problem } : null
})

/** Whether the guide's last programme is over. That happens some days after refreshes have begun to fail. */
function hasRunOut(ref: Ref<never>, playlistId: number): boolean {
  const span = latestOf(ref.watch(guideSpan(playlistId)))
  return span.status === 'data' && span.value !== null && span.value.end <= ref.watch(minuteClock)
}
