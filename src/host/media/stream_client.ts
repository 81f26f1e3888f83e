import type { HttpClient } from '../../core/network/http.ts'
import { mayLogIn, withRedirects } from '../../core/network/redirects.ts'
import { mergeHeaders, withoutLogin, type Headers } from '../../core/network/request_headers.ts'
import { canBeLookedUp } from '../../core/network/stream_host.ts'
import type { HostLookupService } from '../../platform/contracts.ts'

/** Where requests for a host are sent, and the name that the server there must be told. */
interface Target {
  host: string
  name?: string
}

/**
 * Sends all requests of one stream with its headers. Headers with a login go only to the stream's own host, whether a
 * redirect or playlist calls it by name or by number. A host that the system can't look up is reached by its IP number,
 * with its name in the header `Host`. The addresses of recorders come with that number and header already.
 */
export function streamClient(
  http: HttpClient,
  address: string,
  headers: Headers,
  lookup: Pick<HostLookupService, 'resolveStreamHost'>,
): HttpClient {
  const { host: name, ...login } = Object.fromEntries(
    Object.entries(headers).map(([header, value]) => [/^host$/i.test(header) ? 'host' : header, value]),
  )
  const general = withoutLogin(login)
  const hosts = [address, ...(name ? [`http://${name}`] : [])].map((known) => new URL(known))
  const own = new URL(address)
  const opened = canBeLookedUp(own) ? find(own, name) : Promise.resolve({ host: own.host, name })
  const targets = new Map<string, Promise<Target>>([[own.origin, opened]])
  if (name) targets.set(`http://${name}`, opened)

  async function find(url: URL, name?: string): Promise<Target> {
    const found = await lookup.resolveStreamHost(url.href, name ? { Host: name } : {})
    return { host: new URL(found.address).host, name: found.headers.Host }
  }

  const sending = withRedirects(async (request) => {
    const url = new URL(request.url)
    const target = targets.get(url.origin) ?? find(url)
    targets.set(url.origin, target)
    const { host, name } = await target
    const ownHeaders = { ...(hosts.some((known) => mayLogIn(known, url)) && login), ...(name && { Host: name }) }
    url.host = host
    const response = await http({ ...request, url: url.href, headers: mergeHeaders(request.headers, ownHeaders) })
    // Gives the answer the address with the host's name, since the relative addresses in a playlist are added to it.
    return { ...response, url: request.url }
  })
  // Asks for no compression: streams are compressed already, and a server that does so once more may send them late.
  return (request) =>
    sending({ ...request, headers: mergeHeaders({ 'Accept-Encoding': 'identity' }, general, request.headers) })
}
