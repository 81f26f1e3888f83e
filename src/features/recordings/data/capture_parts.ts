import { failureTable, type RecordingFailure } from '../../../core/errors/failure_table.ts'
import { isFailureKind } from '../../../core/errors/stream_failure.ts'
import type { HttpClient, HttpResponse } from '../../../core/network/http.ts'
import { findPackets, mostBytesBeforePackets } from '../../../core/network/transport_packets.ts'
import { steadyNow } from '../../../core/steady_clock.ts'
import type { CaptureLimits } from './capture_limits.ts'
import type { RecordingFile } from './recording_files.ts'

export interface Capture {
  /** The recording's, for the log. */
  readonly id: number
  /** The stream's address for a new connection: the host fetches it from its provider for us. */
  connect(): Promise<string>
  /** Asks the provider whether the login is why there is no stream. Never fails. */
  isLoginRefused(): Promise<boolean>
  readonly http: HttpClient
  readonly file: RecordingFile
  readonly limits: CaptureLimits
  /** Aborts at the recording's end, too. */
  readonly signal: AbortSignal
  /** This and the next by the steady clock. */
  readonly endAt: Date
  /** Up to then nothing is missing. */
  caughtUntil: Date
  /** Remembers what the user should know of a recording that is complete otherwise. */
  note(code: 'started_late' | 'partial_gap' | 'source_ended'): void
}

/** What ends a capture for good, by the code that its recording keeps. */
export class CaptureFailure extends Error {
  readonly code: string

  constructor(code: string, cause?: unknown) {
    super(code, { cause })
    this.code = code
  }
}

/** No stream for now, by the code of a recording that never gets any. */
export class Refusal extends Error {
  readonly code: RecordingFailure
  /** The provider says only "forbidden", and may mean the login. */
  readonly isForbidden: boolean

  constructor(code: RecordingFailure, message: string, isForbidden = false) {
    super(message)
    this.code = code
    this.isForbidden = isForbidden
  }
}

/** Fails with `CaptureFailure` where the login is clearly refused: trying again would change nothing, unless it has worked before. */
export async function openPart({ http, signal, file }: Capture, url: string): Promise<HttpResponse> {
  const answer = await http({ url, signal, receiveTimeoutMs: longestSilenceMs })
  const { status, statusText, body } = answer
  if (status === 200 || status === 206) return answer
  await body.cancel()
  const message = `HTTP ${status}, ${statusText}`
  // The host says what is wrong, whatever the provider's status is.
  const outcome = isFailureKind(statusText) ? failureTable[statusText].recording : 'failure_unusable_media'
  if (outcome !== 'httpStatus') throw new Refusal(outcome, message, status === 403)
  if (file.bytes === 0) throw new CaptureFailure(`HTTP ${status}`)
  throw new Refusal('failure_unusable_media', message)
}

/** Tells what is missing up to now. */
export function noticeGap({ caughtUntil, endAt, limits, file, note }: Capture, now = steadyNow()) {
  const silenceMs = Math.min(now, endAt.getTime()) - caughtUntil.getTime()
  if (silenceMs > limits.mostSilenceMs) note(file.bytes > 0 ? 'partial_gap' : 'started_late')
}

/**
 * Many providers begin a new connection with the last seconds, which `mayRepeat` what the file has. What comes in pieces
 * pauses after each for as many seconds as it lasts, and may have been `listed` for a while.
 */
export async function writeStream(
  capture: Capture,
  chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  { mayRepeat, listed }: { mayRepeat: boolean; listed?: { at: number; seconds: number } },
) {
  let isFirst = true
  for await (const bytes of fromFirstPacket(chunks)) {
    if (isFirst && mayRepeat) await storing(capture.file.rejoin(bytes.subarray(0, startBytes)))
    isFirst = false
    await write(capture, bytes, listed ?? { at: steadyNow(), seconds: 0 })
  }
}

/** By what a stream is known again. */
export async function startOf({ body }: HttpResponse): Promise<Uint8Array> {
  for await (const bytes of fromFirstPacket(body)) return bytes.subarray(0, startBytes)
  throw new Refusal('failure_unusable_media', 'no transport stream')
}

/** A stream may begin within a packet, and a web page has none. The first piece is long enough to be known again. */
async function* fromFirstPacket(chunks: Iterable<Uint8Array> | AsyncIterable<Uint8Array>) {
  let start: Uint8Array | null = new Uint8Array()
  for await (const chunk of chunks) {
    if (start) {
      start = joined(start, chunk)
      const at = findPacket(start)
      if (at < 0 && start.length > mostBytesBeforePackets) break
      if (at < 0 || start.length - at < startBytes) continue
      yield start.subarray(at)
      start = null
    } else yield chunk
  }
  if (!start) return
  const at = findPacket(start)
  if (at < 0) throw new Refusal('failure_unusable_media', 'no transport stream')
  yield start.subarray(at)
}

async function write(capture: Capture, bytes: Uint8Array, { at, seconds }: { at: number; seconds: number }) {
  const { file, limits, endAt } = capture
  // After a sleep over the end something else is on.
  if (at >= endAt.getTime()) return
  noticeGap(capture, at)
  capture.caughtUntil = new Date(at + seconds * 1000)
  if (file.bytes + bytes.length > limits.mostFileBytes) throw new CaptureFailure('failure_disk_budget')
  await storing(file.write(bytes))
}

const storing = (work: Promise<unknown>) =>
  work.catch((error: unknown) => {
    throw new CaptureFailure('failure_storage', error)
  })

/** The host notices silence much earlier. */
const longestSilenceMs = 120_000
/** More than tables, which are always the same. */
const startBytes = 4096

const findPacket = (bytes: Uint8Array) => findPackets(bytes)?.at ?? -1

function joined(a: Uint8Array, b: Uint8Array): Uint8Array {
  const both = new Uint8Array(a.length + b.length)
  both.set(a)
  both.set(b, a.length)
  return both
}
