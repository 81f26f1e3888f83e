import { AppLogger } from '../../../core/log/logger.ts'
import { valueOr } from '../../../core/state/async.ts'
import { state, type Container } from '../../../core/state/container.ts'
import { effectivePlaylistId } from '../../library/application/playlist_state.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'

export type RefreshOutcome =
  | { readonly kind: 'done'; readonly newChannels: number; readonly newCategories: number }
  | { readonly kind: 'noPlaylist' | 'network' }

/** Whether a refresh that the hub has started is still running. */
export const homeRefreshBusy = state('homeRefreshBusy', false)

/** The result of the last refresh, or null once the user has been told of it. */
export const homeRefreshOutcome = state<RefreshOutcome | null>('homeRefreshOutcome', null)

/** Refreshes the selected playlist, and ends when its films, series and guide are in too. Never fails. */
export async function refreshFromHome(c: Container): Promise<void> {
  if (c.read(homeRefreshBusy)) return
  c.set(homeRefreshBusy, true)
  const outcome = await refreshSelected(c)
  c.batch(() => {
    c.set(homeRefreshBusy, false)
    c.set(homeRefreshOutcome, outcome)
  })
}

async function refreshSelected(c: Container): Promise<RefreshOutcome> {
  const playlistId = valueOr(c.read(effectivePlaylistId), null)
  if (playlistId === null) return { kind: 'noPlaylist' }
  const work = c.read(playlistWork)
  try {
    const { newChannels, newCategories } = await work.refreshPlaylist(playlistId)
    // Failures of films, series and guide are only logged: the user has asked for channels.
    await work.untilIdle(playlistId)
    return { kind: 'done', newChannels, newCategories }
  } catch (error) {
    AppLogger.warn('home refresh: channel sync failed', error)
    return { kind: 'network' }
  }
}
