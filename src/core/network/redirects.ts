import { hasControls, mayOpen } from './allowed_addresses.ts'
import { HttpFailure, type HttpClient, type HttpRequest, type HttpResponse } from './http.ts'
import { isSameHost, withoutLogin } from './request_headers.ts'

/**
 * Follows redirects. Each redirect becomes a request of its own, so that `client` treats every host on the way like the
 * first one.
 */
export function withRedirects(client: HttpClient): HttpClient {
  return async (request) => {
    const { url, maxRedirects = 5 } = request
    if (!mayOpen('host', url.trim())) throw new HttpFailure('unknown', 'an address that may not be opened')
    let next = request
    for (let followed = 0; ; followed++) {
      const response = await client({ ...next, maxRedirects: 0 })
      const redirected = maxRedirects > 0 ? redirectedRequest(next, response) : null
      if (!redirected) return response
      await response.body.cancel()
      if (followed === maxRedirects) throw new HttpFailure('unknown', `more than ${maxRedirects} redirects`)
      next = redirected
    }
  }
}

/** The request to which an answer redirects, or null if the answer is no redirect that may be followed. */
function redirectedRequest(request: HttpRequest, { status, headers, homeAddress }: HttpResponse): HttpRequest | null {
  const { method = 'GET' } = request
  if (![301, 302, 303, 307, 308].includes(status) || (method !== 'GET' && method !== 'HEAD')) return null
  const from = new URL(request.url)
  // Some servers send a UTF-8 path without escaping its bytes.
  const location = headers.location?.replace(/[\x80-\xff]/g, (byte) => `%${byte.charCodeAt(0).toString(16)}`)
  const to = location === undefined || hasControls(location) ? null : URL.parse(location, from)
  if (!to || !mayOpen('host', to.href)) return null

  const sent = mayLogIn(from, to) ? request.headers : withoutLogin(request.headers)
  const isKept = (name: string) => to.host === from.host || name.toLowerCase() !== 'host'
  return {
    ...request,
    url: to.href,
    isPublic: request.isPublic || homeAddress === undefined,
    headers: Object.fromEntries(Object.entries(sent ?? {}).filter(([name]) => isKept(name))),
  }
}

/** Whether a login may be sent on after a redirect: only to the same host, and never from https to http. */
export function mayLogIn(from: URL, to: URL): boolean {
  return isSameHost(from, to) && !(from.protocol === 'https:' && to.protocol === 'http:')
}
