import { redactUrl } from '../../../core/log/redaction.ts'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import type { Playlist } from '../../../database/records.ts'
import { EpgFetchException } from './epg_exceptions.ts'

/** A feed longer than this is refused, both as it is sent and unpacked. */
const maxFeedBytes = 128 * 1024 * 1024

/** Where the provider's own guide is; none when it has none. */
export function guideUrl({
  epgUrl,
  kind,
  host,
  username,
  password,
}: Pick<Playlist, 'epgUrl' | 'kind' | 'host' | 'username' | 'password'>): string | null {
  if (epgUrl?.trim()) return epgUrl.trim()
  const url = kind === 'xtream' && username && password ? URL.parse('/xmltv.php', host ?? '') : null
  if (!url) return null
  url.search = new URLSearchParams({ username, password } as Record<string, string>).toString()
  return url.href
}

/** The feed's bytes as they arrive. */
export async function* fetchGuideFeed(http: HttpClient, url: string): AsyncGenerator<Uint8Array> {
  try {
    const { status, body } = await http({ url })
    if (status >= 400) {
      await body.cancel()
      throw new EpgFetchException(`HTTP ${status} fetching EPG from ${redactUrl(url)}`, { status })
    }
    yield* limitFeed(body, redactUrl(url))
  } catch (error) {
    if (!(error instanceof HttpFailure)) throw error
    throw new EpgFetchException(`Network error fetching EPG (${error.kind})`, { cause: error })
  }
}

export async function* limitFeed(feed: AsyncIterable<Uint8Array>, source: string): AsyncGenerator<Uint8Array> {
  let length = 0
  for await (const chunk of feed) {
    length += chunk.length
    if (length > maxFeedBytes) throw new EpgFetchException(`EPG feed from ${source} exceeds the 128MB cap`)
    yield chunk
  }
}
