import type { Playlist } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { accountEnd } from '../account_end.ts'
import { playlistXtreamClient } from '../data/xtream_client.ts'
import { XtreamAuthException } from '../import_errors.ts'
import { accountOf } from './playlist_source.ts'

/** Asks the provider whether it refuses a playlist's login or account. False also if nobody can tell. */
export async function isAccountRefused(runtime: WorkerRuntime, playlist: Playlist): Promise<boolean> {
  const credentials = accountOf(playlist)
  if (!credentials) return false
  try {
    const { status } = await playlistXtreamClient(runtime, { ...playlist, ...credentials }).getUserInfo()
    return accountEnd(status, null) !== null
  } catch (error) {
    return error instanceof XtreamAuthException
  }
}
