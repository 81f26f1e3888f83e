import type { HttpClient, HttpResponse } from '../../../core/network/http.ts'
import type { CaptureLimits } from './capture_limits.ts'
import type { RecordingFile } from './recording_files.ts'

export interface Capture {
  /** The recording's, for the log. */
  readonly id: number
  /** Of the host, which fetches the stream from its provider for us. */
  readonly address: string
  readonly http: HttpClient
  readonly file: RecordingFile
  readonly limits: CaptureLimits
  /** Aborts at the recording's end, too. */
  readonly signal: AbortSignal
  /** Remembers what the user should know of a recording that is complete otherwise. */
  note(code: 'partial_gap' | 'source_ended'): void
}

/** What ends a capture for good, by the code that its recording keeps. */
export class CaptureFailure extends Error {
  readonly code: string

  constructor(code: string, cause?: unknown) {
    super(code, { cause })
    this.code = code
  }
}

/** Fails with `CaptureFailure` where the login is refused: trying again would change nothing. */
export async function openPart({ http, signal }: Capture, url: string): Promise<HttpResponse> {
  const answer = await http({ url, signal, receiveTimeoutMs: longestSilenceMs })
  const { status, statusText, body } = answer
  if (status === 200 || status === 206) return answer
  await body.cancel()
  // The host has waited for a connection, and says so whatever the provider's status is.
  if (statusText === 'concurrent') throw new CaptureFailure('failure_capacity_exceeded')
  if (status === 401 || status === 403) throw new CaptureFailure(`HTTP ${status}`)
  throw new Error(`HTTP ${status}`)
}

/** From the first whole packet on: a stream may begin within one, and a web page has none. */
export async function writeStream(capture: Capture, chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>) {
  let start: Uint8Array | null = new Uint8Array()
  for await (const chunk of chunks) {
    if (!start) {
      await write(capture, chunk)
      continue
    }
    start = joined(start, chunk)
    const at = start.findIndex((byte, place, bytes) => byte === 0x47 && bytes[place + packetBytes] === 0x47)
    if (at >= 0) {
      await write(capture, start.subarray(at))
      start = null
    } else if (start.length > mostBytesBeforePacket) break
  }
  if (start) throw new Error('no transport stream')
}

async function write({ file, limits }: Capture, bytes: Uint8Array) {
  if (file.bytes + bytes.length > limits.mostFileBytes) throw new CaptureFailure('failure_disk_budget')
  try {
    await file.write(bytes)
  } catch (error) {
    throw new CaptureFailure('failure_storage', error)
  }
}

/** The host notices silence much earlier. */
const longestSilenceMs = 120_000
const packetBytes = 188
const mostBytesBeforePacket = 64 * 1024

function joined(a: Uint8Array, b: Uint8Array): Uint8Array {
  const both = new Uint8Array(a.length + b.length)
  both.set(a)
  both.set(b, a.length)
  return both
}
