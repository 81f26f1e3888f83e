import { hasControls, mayOpen } from './allowed_addresses.ts'
import { HttpFailure, type HttpClient, type HttpRequest, type HttpResponse } from './http.ts'
import { isSameHost, withoutLogin } from './request_headers.ts'

/**
 * Follows redirects, each as a request of its own: what `client` does for the first host it does for the others too.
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

/** None when the answer leads nowhere that we could follow: then it is the answer. */
function redirectedRequest(request: HttpRequest, { status, headers, homeAddress }: HttpResponse): HttpRequest | null {
  const { method = 'GET' } = request
  if (![301, 302, 303, 307, 308].includes(status) || (method !== 'GET' && method !== 'HEAD')) return null
  const from = new URL(request.url)
  // Some send the bytes of a UTF-8 path as they are.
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

/** A login is meant for one host, and not in the clear where it was encrypted. */
export function mayLogIn(from: URL, to: URL): boolean {
  return isSameHost(from, to) && !(from.protocol === 'https:' && to.protocol === 'http:')
}
