import { redactUrl } from '../../../core/log/redaction.ts'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import { refuseDripping } from '../../../core/network/response_body.ts'
import { withScheme } from '../../../core/network/server_address.ts'
import type { EpgSource, Playlist } from '../../../database/records.ts'
import { EpgFetchException, GuideTooLarge } from './epg_exceptions.ts'

/** The longest feed that is accepted, in bytes as the server sends them, which may be packed. */
const maxSentBytes = 128 * 1024 * 1024
/**
 * The longest feed that is accepted, in bytes once unpacked. The limit is high, since guides often hold eight days of
 * 5,000 channels, of which only the playlist's own are kept.
 */
export const maxUnpackedBytes = 8 * maxSentBytes

/**
 * The address of the playlist's own guide: the one that the playlist names, or else the usual one on its provider's
 * server. An address that the user has also added as a source is skipped.
 */
export function ownGuideUrl(
  { epgUrl, kind, host, username, password }: Playlist,
  sources: readonly EpgSource[],
): string | null {
  const url = kind === 'xtream' && username && password ? URL.parse('/xmltv.php', host ?? '') : null
  if (url) url.search = new URLSearchParams({ username, password } as Record<string, string>).toString()
  const isSource = (address: string) => sources.some((source) => isSameAddress(source.url, address))
  return [epgUrl?.trim(), url?.href].find((address) => address && !isSource(address)) ?? null
}

/** Whether two addresses lead to the same guide, however they were typed. */
export const isSameAddress = (one: string, other: string) => comparable(one) === comparable(other)

function comparable(address: string): string {
  const url = URL.parse(withScheme(address))
  url?.searchParams.sort() // sorting also turns "%2b" into "%2B"
  return url?.href ?? address
}

/** The feed's bytes as they arrive. Stored addresses may lack the "http://" at their beginning. */
export async function* fetchGuideFeed(http: HttpClient, url: string): AsyncGenerator<Uint8Array> {
  try {
    const { status, headers, body } = await http({ url: withScheme(url) })
    if (status >= 400) {
      await body.cancel()
      throw new EpgFetchException(`HTTP ${status} fetching EPG from ${redactUrl(url)}`, { status })
    }
    // Where the server itself has packed the body, the HTTP client has already unpacked it.
    const maxBytes = headers['content-encoding'] ? maxUnpackedBytes : maxSentBytes
    if (Number(headers['content-length']) > maxBytes) {
      await body.cancel()
      throw tooLarge(redactUrl(url), maxBytes)
    }
    yield* limitFeed(refuseDripping(body), maxBytes, redactUrl(url))
  } catch (error) {
    if (!(error instanceof HttpFailure)) throw error
    throw new EpgFetchException(`Network error fetching EPG (${error.kind})`, { cause: error })
  }
}

export async function* limitFeed(
  feed: AsyncIterable<Uint8Array>,
  maxBytes: number,
  source: string,
): AsyncGenerator<Uint8Array> {
  let length = 0
  for await (const chunk of feed) {
    length += chunk.length
    if (length > maxBytes) throw tooLarge(source, maxBytes)
    yield chunk
  }
}

const tooLarge = (source: string, maxBytes: number) =>
  new GuideTooLarge(`EPG feed from ${source} exceeds the ${maxBytes >> 20}MB cap`)
