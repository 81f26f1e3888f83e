import { logDebug } from '../../../core/log/logger.ts'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import type { XtreamCredentials } from '../../../database/records.ts'
import { downloadM3u } from './m3u_download.ts'

/** Which of the account's streams are tried, until one tells something. Whole groups of headings or events may be off. */
const triedPlaces = new Set([0, 1, 2, 3, 10, 30, 100, 300, 1000, 10_000, 100_000])
/** A server that is silent for longer doesn't say whether it has the stream. */
const answerTimeoutMs = 2500

/**
 * Whether the account's streams can't be had from its server: some lists name another one, and only that has them. Where the
 * list tells nothing, the server is right. Never fails.
 */
export async function hasStreamsElsewhere(
  http: HttpClient,
  m3uUrl: string,
  { host, username, password }: XtreamCredentials,
): Promise<boolean> {
  const { origin } = new URL(host)
  let place = 0
  try {
    for await (const entries of downloadM3u(http, m3uUrl)) {
      for (const { streamUrl } of entries) {
        // A list may have others, too.
        if (!streamUrl.includes(`/${username}/${password}/`) || !triedPlaces.has(place++)) continue
        const listed = URL.parse(streamUrl)
        // Leaving the loop ends the download.
        if (!listed || listed.origin === origin) return false
        const isHere = await hasStream(http, origin + listed.pathname)
        if (isHere) return false
        if (isHere === false && (await hasStream(http, listed.href))) return true
      }
    }
  } catch (error) {
    logDebug(`the list doesn't tell where its streams are: ${String(error)}`)
  }
  return false
}

/** None where the server doesn't say. One after another: many accounts allow one stream at a time. */
async function hasStream(http: HttpClient, url: string): Promise<boolean | null> {
  try {
    const { status, body } = await http({ url, answerTimeoutMs })
    await body.cancel()
    return status < 400
  } catch (error) {
    return error instanceof HttpFailure && error.kind === 'receiveTimeout' ? null : false
  }
}
