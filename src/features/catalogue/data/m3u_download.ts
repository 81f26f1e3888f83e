import { AppLogger } from '../../../core/log/logger.ts'
import { redactUrl } from '../../../core/log/redaction.ts'
import { HttpFailure, type HttpClient, type HttpResponse } from '../../../core/network/http.ts'
import { SizeLimitExceeded, textOf } from '../../../core/network/response_body.ts'
import { M3uXtreamFallbackHint, XtreamFormatException, XtreamServerException } from '../import_errors.ts'
import { parseM3u, type M3uEntry, type OpenM3uEntry } from './m3u_parser.ts'
import { parseXtreamGetPhpUrl } from '../xtream_address.ts'
import { networkException } from './xtream_client.ts'

const maxDownloadBytes = 128 * 1024 * 1024

/** Downloads an M3U list, and gives its entries as they arrive. */
export async function* downloadM3u(
  http: HttpClient,
  address: string,
  tellOpenEntry?: (entry: OpenM3uEntry) => void,
): AsyncGenerator<M3uEntry[]> {
  let response: HttpResponse
  try {
    response = await http({ url: address })
  } catch (error) {
    throw error instanceof HttpFailure ? networkException('Network error fetching M3U', error) : error
  }
  if (response.status >= 400) await refuse(response, address)
  yield* parseM3u(playlistText(response), tellOpenEntry)
}

async function refuse({ status, body }: HttpResponse, address: string): Promise<never> {
  const redacted = redactUrl(address)
  const preview = await errorBodyPreview(body)
  AppLogger.warn(`M3U fetch failed: HTTP ${status} from ${redacted} (body: ${preview || '<empty>'})`)
  const message = `HTTP ${status} fetching M3U from ${redacted}`
  if (!parseXtreamGetPhpUrl(address)) throw new XtreamServerException(status, message)
  throw new M3uXtreamFallbackHint(status, `${message} — provider may be blocking direct M3U; try Xtream Codes`)
}

async function* playlistText(response: HttpResponse): AsyncGenerator<string> {
  try {
    yield* textOf(response, maxDownloadBytes)
  } catch (error) {
    if (!(error instanceof SizeLimitExceeded)) throw error
    throw new XtreamFormatException(
      'M3U download exceeds the 128MB cap — is this a live-stream URL rather than a playlist?',
    )
  }
}

/** The beginning of an error's body, on one line, for the log. */
async function errorBodyPreview(body: AsyncIterable<Uint8Array>): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  try {
    for await (const chunk of body) {
      text += decoder.decode(chunk, { stream: true })
      if (text.length >= 1024) break
    }
  } catch {
    // The log gets what has arrived before the failure.
  }
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > 200 ? `${line.slice(0, 200)}…` : line
}
