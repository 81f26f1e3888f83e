import { data, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, state, type Ref } from '../../../core/state/container.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import { appDatabase, readBeside } from '../../../platform/services.ts'
import { playlistChannelCount } from '../../library/application/playlist_counts.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { guideRefreshingPlaylists } from './epg_refresh_state.ts'
import { activeGuideRevision } from './on_air.ts'

/** Which part of a playlist's channels has a guide, from 0 to 1; none without channels. */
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

/** For which playlists the user doesn't want to hear of it, until the program starts again. */
export const dismissedCoverageNotices = state<ReadonlySet<number>>('dismissedCoverageNotices', new Set())

/** What there is to tell about the selected playlist: that less than half of its channels have a guide. */
export const coverageToTell = provider('coverageToTell', (ref): { playlistId: number; share: number } | null => {
  const playlist = ref.watch(effectivePlaylistId)
  if (playlist.status !== 'data' || playlist.value === null) return null
  const playlistId = playlist.value
  if (ref.watch(dismissedCoverageNotices).has(playlistId) || ref.watch(guideRefreshingPlaylists).has(playlistId)) {
    return null
  }
  const share = ref.watch(guideCoverage(playlistId))
  return share.status === 'data' && share.value !== null && share.value < 0.5
    ? { playlistId, share: share.value }
    : null
})
