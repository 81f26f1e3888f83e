import { vi } from 'vitest'
import type { HttpClient, HttpResponse } from '../../../core/network/http.ts'
import { captureLimits } from './capture_limits.ts'
import { captureStream } from './capture_stream.ts'
import type { RecordingFile } from './recording_files.ts'

/** The address of the host, from which recordings get their streams. */
export const hostAddress = 'http://127.0.0.1/'

/**
 * Records for this many seconds of a fake clock. The recording should have begun at `startAt`. Gives the second byte of
 * each recorded piece, the notes, and the code with which the recording ended.
 */
export async function recordFor(seconds: number, http: HttpClient, startAt = new Date(), isLoginRefused = false) {
  const caught: number[] = []
  const notes = new Set<string>()
  const file: RecordingFile & { bytes: number } = {
    bytes: 0,
    writtenAt: new Date(),
    async rejoin(_, keptBytes = file.bytes) {
      caught.length -= (file.bytes - keptBytes) / packetsOf(0).length
      file.bytes = keptBytes
      return null
    },
    async write(bytes) {
      file.bytes += bytes.length
      caught.push(bytes[1]!)
    },
    async close() {},
  }
  const over = new AbortController()
  const endAt = new Date(Date.now() + seconds * 1000)
  const ended = captureStream({
    id: 1,
    connect: async () => `${hostAddress}list`,
    isLoginRefused: async () => isLoginRefused,
    http,
    file,
    limits: captureLimits,
    signal: over.signal,
    endAt,
    caughtUntil: startAt,
    note: (code) => notes.add(code),
  }).catch((error: unknown) => (error as Error).message)
  while (Date.now() < endAt.getTime()) await vi.advanceTimersByTimeAsync(1000)
  over.abort()
  const reason = await ended
  return { caught, notes: [...notes].join(' '), reason }
}

/** A piece of a stream, whose second byte is `name`. */
export function packetsOf(name: number): Uint8Array<ArrayBuffer> {
  const packets = new Uint8Array(5000)
  packets[0] = packets[188] = packets[376] = 0x47
  packets[1] = name
  return packets
}

export function streamOf(pieces: AsyncIterator<Uint8Array>, url: string): HttpResponse {
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await pieces.next()
      if (done) controller.close()
      else controller.enqueue(value)
    },
  })
  return { status: 200, headers: {}, url, body }
}

export function answerOf(body: string | Uint8Array<ArrayBuffer>, url: string): HttpResponse {
  const headers: HttpResponse['headers'] =
    typeof body === 'string' ? { 'content-type': 'application/vnd.apple.mpegurl' } : {}
  return { status: 200, headers, url, body: new Response(body).body! }
}
