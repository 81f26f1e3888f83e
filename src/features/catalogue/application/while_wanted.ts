import { AppLogger } from '../../../core/log/logger.ts'
import type { HttpClient } from '../../../core/network/http.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import { PlaylistNotFound } from './playlist_refusals.ts'

/**
 * Loads something for a playlist, until the playlist is deleted or the signal aborts. Then all requests are ended, and
 * this fails with `PlaylistNotFound` or the signal's reason. A write that has begun is still finished.
 */
export async function whileWanted<T>(
  runtime: WorkerRuntime,
  playlistId: number,
  load: (runtime: WorkerRuntime, ending: AbortSignal) => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  signal?.throwIfAborted()
  const deleting = new AbortController()
  const { playlists } = runtime.database
  const stop = playlists.findPlaylistRow.watch(
    [playlistId],
    (row) => {
      if (!row) deleting.abort(new PlaylistNotFound(playlistId))
    },
    // If the watch fails, loading goes on after a deletion until it finds no playlist to write to.
    (error) => AppLogger.warn(`playlist ${playlistId}: its deletion would not be noticed: ${String(error)}`),
  )
  const ending = signal ? AbortSignal.any([deleting.signal, signal]) : deleting.signal
  const http: HttpClient = (request) =>
    runtime.http({ ...request, signal: request.signal ? AbortSignal.any([request.signal, ending]) : ending })
  try {
    return await load({ ...runtime, http }, ending)
  } catch (error) {
    ending.throwIfAborted()
    throw error
  } finally {
    stop()
  }
}
