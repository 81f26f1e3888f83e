import { AppLogger } from '../../../core/log/logger.ts'
import type { HttpResponse } from '../../../core/network/http.ts'
import { pause } from '../../../core/pause.ts'
import { HlsCapture } from './capture_hls.ts'
import { CaptureFailure, openPart, writeStream, type Capture } from './capture_parts.ts'

/**
 * Writes the stream to the file until the signal aborts, over as many connections as that takes. What has once sent
 * something may pause for as long as it likes. Fails with `CaptureFailure`.
 */
export async function captureStream(capture: Capture) {
  const { id, address, file, limits, signal, note } = capture
  const startedAt = performance.now()
  const hls = new HlsCapture(capture)
  let attempts = 0
  let isBroken = false
  while (!signal.aborted) {
    const bytesBefore = file.bytes
    try {
      const answer = await openPart(capture, address)
      isBroken = false
      if (!isPlaylist(answer)) await writeStream(capture, answer.body)
      else if (await hls.follow(answer)) return note('source_ended')
    } catch (error) {
      if (error instanceof CaptureFailure) throw error
      if (!signal.aborted) AppLogger.info(`recording: id=${id} retryable failure — reconnecting: ${String(error)}`)
    }
    if (signal.aborted) break
    isBroken = true
    attempts = file.bytes > bytesBefore ? 1 : attempts + 1
    const isLate = attempts >= limits.mostAttempts || performance.now() - startedAt >= limits.longestStartMs
    if (isLate && file.bytes === 0) return
    // The numbers of segments tell by themselves whether one is missing.
    if (!hls.isFollowing && file.bytes > 0) note('partial_gap')
    await pause(limits.reconnectDelaysMs[attempts - 1] ?? limits.reconnectDelaysMs.at(-1)!, signal)
  }
  if (isBroken && file.bytes > 0) note('partial_gap')
}

/** The host declares them so, whatever the provider says. */
const isPlaylist = ({ headers }: HttpResponse) => headers['content-type'] === 'application/vnd.apple.mpegurl'
