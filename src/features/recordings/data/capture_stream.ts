import type { HttpClient, HttpResponse } from '../../../core/network/http.ts'
import { pause } from '../../../core/pause.ts'
import type { CaptureLimits } from './capture_limits.ts'
import type { RecordingFile } from './recording_files.ts'

/** What ends a capture for good, by the code that its recording keeps. */
export class CaptureFailure extends Error {
  readonly code: string

  constructor(code: string, cause?: unknown) {
    super(code, { cause })
    this.code = code
  }
}

export interface Capture {
  readonly address: string
  readonly http: HttpClient
  readonly file: RecordingFile
  readonly limits: CaptureLimits
  /** Aborts at the recording's end, too. */
  readonly signal: AbortSignal
  /** Remembers what the user should know of a recording that is complete otherwise. */
  note(code: 'partial_gap' | 'source_ended'): void
}

/**
 * Writes the stream to the file until the signal aborts, over as many connections as that takes. What has once sent
 * something may pause for as long as it likes. Fails with `CaptureFailure`.
 */
export async function captureStream(capture: Capture) {
  const { file, limits, signal, note } = capture
  const startedAt = performance.now()
  let attempts = 0
  while (!signal.aborted) {
    const bytesBefore = file.bytes
    try {
      await captureConnection(capture)
    } catch (error) {
      if (error instanceof CaptureFailure) throw error
    }
    if (signal.aborted) return
    attempts = file.bytes > bytesBefore ? 1 : attempts + 1
    if (file.bytes > 0) note('partial_gap')
    else if (attempts >= limits.mostAttempts || performance.now() - startedAt >= limits.longestStartMs) return
    await pause(limits.reconnectDelaysMs[attempts - 1] ?? limits.reconnectDelaysMs.at(-1)!, signal)
  }
}

async function captureConnection(capture: Capture) {
  const answer = await openPart(capture, capture.address)
  let start: Uint8Array | null = new Uint8Array()
  for await (const chunk of answer.body) {
    if (start) {
      start = joined(start, chunk)
      const at = firstPacket(start)
      if (at >= 0) {
        await writePart(capture, start.subarray(at))
        start = null
      } else if (start.length > mostBytesBeforePacket) return
    } else await writePart(capture, chunk)
  }
}

/** Fails with `CaptureFailure` where the login is refused: trying again would change nothing. */
export async function openPart({ http, signal }: Capture, url: string): Promise<HttpResponse> {
  const answer = await http({ url, signal, receiveTimeoutMs: longestSilenceMs })
  const { status, body } = answer
  if (status === 200 || status === 206) return answer
  await body.cancel()
  if (status === 401 || status === 403) throw new CaptureFailure(`HTTP ${status}`)
  throw new Error(`HTTP ${status}`)
}

export async function writePart({ file, limits }: Capture, bytes: Uint8Array) {
  if (file.bytes + bytes.length > limits.mostFileBytes) throw new CaptureFailure('failure_disk_budget')
  try {
    await file.write(bytes)
  } catch (error) {
    throw new CaptureFailure('failure_storage', error)
  }
}

/** The host, which fetches the stream for us, notices silence much earlier. */
const longestSilenceMs = 120_000
const packetBytes = 188
const mostBytesBeforePacket = 64 * 1024

/** A stream may begin within a packet; a web page has none. */
const firstPacket = (bytes: Uint8Array) =>
  bytes.findIndex((byte, at) => byte === 0x47 && bytes[at + packetBytes] === 0x47)

function joined(a: Uint8Array, b: Uint8Array): Uint8Array {
  const both = new Uint8Array(a.length + b.length)
  both.set(a)
  both.set(b, a.length)
  return both
}
