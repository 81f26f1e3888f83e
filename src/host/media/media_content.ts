import type { IncomingMessage, ServerResponse } from 'node:http'
import type { HttpClient } from '../../core/network/http.ts'
import type { MediaEvent, MediaRequest } from '../../platform/contracts.ts'
import { convert, type Conversion } from './ffmpeg.ts'
import type { TrackChoice, TrackPlan } from './track_plan.ts'
import { TransportStreamReader } from './transport_stream.ts'
import { WebvttReader, type Subtitle } from './webvtt.ts'

/** What a session has found at its address: a live stream, a film or a playlist. */
export interface MediaContent {
  /** Finds the tracks, where that can be done in advance. */
  examine(): Promise<void>
  /** How the page plays what is chosen now. */
  present(choice: Choice): Presentation
  /** A transport stream of the chosen tracks, for what the browser can't play as it comes. */
  stream(choice: Choice, signal: AbortSignal): AsyncIterable<StreamPart>
  /** Whether nothing follows the stream that has ended. Fails with what broke it. */
  isOver(): Promise<boolean>
  /** The film or playlist itself. */
  serve(request: IncomingMessage, response: ServerResponse, address: URL, signal: AbortSignal): Promise<void>
  /** The next stream goes on where the player of the present one is. */
  goBackTo(playedSeconds: number): void
  bitrates(): Record<string, number>
}

export interface Choice extends TrackChoice {
  readonly atSeconds: number
  /** The browser has refused what `present` said before. */
  readonly isRefused?: boolean
}

export interface Presentation extends TrackPlan {
  readonly form: 'transportStream' | 'hls' | 'file'
  readonly durationSeconds: number | null
  /** Only where no jump leads any further. */
  readonly reachableSeconds?: number
  /** How much of its beginning was left out. */
  readonly leftOutSeconds?: number
}

export interface StreamPart {
  readonly bytes: Buffer
  /** Stream time from the beginning to the end of this part. */
  readonly seconds: number
  /** How long nothing was there to make it of, since the stream was opened. */
  readonly waitedMs?: number
}

/** What contents need of their session. */
export interface SessionContext {
  readonly request: MediaRequest
  readonly client: HttpClient
  /** Where ffmpeg finds what `serve` gives. */
  readonly ownAddress: string
  readonly signal: AbortSignal
  tell(event: MediaEvent): void
  /** Tells the page to play what `present` says now. */
  announce(): void
}

/** Through ffmpeg. The page learns where the stream begins, and gets its subtitles one by one. */
export async function* convertedStream(
  conversion: Conversion,
  tell: (event: MediaEvent) => void,
  signal: AbortSignal,
): AsyncGenerator<StreamPart> {
  const reader = new TransportStreamReader(null)
  const webvtt = new WebvttReader()
  const subtitles: Subtitle[] = []
  let isStartTold = false
  const tellSubtitles = () => {
    // They are counted from the start, and may come before it.
    for (const subtitle of isStartTold ? subtitles.splice(0) : []) tell({ type: 'subtitle', ...subtitle })
  }
  const takeTexts = (text: string) => {
    subtitles.push(...webvtt.read(text))
    tellSubtitles()
  }
  for await (const bytes of convert(conversion, takeTexts, signal)) {
    reader.read(bytes)
    if (!isStartTold && reader.startSeconds !== null) {
      isStartTold = true
      tell({ type: 'start', seconds: reader.startSeconds })
      tellSubtitles()
    }
    yield { bytes, seconds: reader.seconds }
  }
}
