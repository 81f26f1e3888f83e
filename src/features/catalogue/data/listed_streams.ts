import { logDebug } from '../../../core/log/logger.ts'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import type { XtreamCredentials } from '../../../database/records.ts'
import { downloadM3u } from './m3u_download.ts'

/** How long to wait for a server's answer about a stream. */
const answerTimeoutMs = 2500

/**
 * Whether the account's streams only come from another server than its own. Some lists name such a server. False if the
 * list doesn't tell. Never fails.
 */
export async function hasStreamsElsewhere(
  http: HttpClient,
  m3uUrl: string,
  login: XtreamCredentials,
): Promise<boolean> {
  const { origin } = new URL(login.host)
  try {
    // Leaving the loop ends the download.
    for await (const streamUrl of chooseStreams(http, m3uUrl, login)) {
      const listed = URL.parse(streamUrl)
      if (!listed || listed.origin === origin) return false
      const isHere = await hasStream(http, origin + listed.pathname)
      if (isHere) return false
      // The listed server is tried, too: headings in the list, and channels that are off, can't be opened anywhere.
      if (isHere === false && (await hasStream(http, listed.href))) return true
    }
  } catch (error) {
    logDebug(`the list doesn't tell where its streams are: ${String(error)}`)
  }
  return false
}

/**
 * Chooses some of the account's own streams to try. They stand further and further apart, since whole groups may be
 * off. The first five are all among them, for short lists.
 */
async function* chooseStreams(http: HttpClient, m3uUrl: string, { username, password }: XtreamCredentials) {
  const near: string[] = []
  let place = 0
  for await (const entries of downloadM3u(http, m3uUrl)) {
    for (const { streamUrl } of entries) {
      // A list may also have streams that don't belong to the account.
      if (!streamUrl.includes(`/${username}/${password}/`)) continue
      if (place === 0 || Number.isInteger(Math.log10(place))) yield streamUrl
      else if (place < 5) near.push(streamUrl)
      place++
    }
  }
  yield* near
}

/**
 * Whether the server has the stream. Null if it doesn't answer in time. Ask about one stream after another, since many
 * accounts allow only one at a time.
 */
async function hasStream(http: HttpClient, url: string): Promise<boolean | null> {
  try {
    const { status, body } = await http({ url, answerTimeoutMs })
    await body.cancel()
    return status < 400
  } catch (error) {
    return error instanceof HttpFailure && error.kind === 'receiveTimeout' ? null : false
  }
}
