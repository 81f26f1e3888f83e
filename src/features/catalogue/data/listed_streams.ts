import { logDebug } from '../../../core/log/logger.ts'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import type { XtreamCredentials } from '../../../database/records.ts'
import { downloadM3u } from './m3u_download.ts'

/** A server that is silent for longer doesn't say whether it has the stream. */
const answerTimeoutMs = 2500

/**
 * Whether the account's streams can't be had from its server: some lists name another one, and only that has them. Where the
 * list tells nothing, the server is right. Never fails.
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
      // A heading, or a channel that is off, can't be had from either.
      if (isHere === false && (await hasStream(http, listed.href))) return true
    }
  } catch (error) {
    logDebug(`the list doesn't tell where its streams are: ${String(error)}`)
  }
  return false
}

/** Some of the account's own streams, soon far apart, since whole groups may be off. A short list gives its first five. */
async function* chooseStreams(http: HttpClient, m3uUrl: string, { username, password }: XtreamCredentials) {
  const near: string[] = []
  let place = 0
  for await (const entries of downloadM3u(http, m3uUrl)) {
    for (const { streamUrl } of entries) {
      // A list may have others, too.
      if (!streamUrl.includes(`/${username}/${password}/`)) continue
      if (place === 0 || Number.isInteger(Math.log10(place))) yield streamUrl
      else if (place < 5) near.push(streamUrl)
      place++
    }
  }
  yield* near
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
