import { isIpv4Literal } from './doh_resolver.ts'
import { mergeHeaders, type Headers } from './request_headers.ts'

/** Where to send a request, and with which headers. */
export interface ResolvedStreamAddress {
  address: string
  headers: Record<string, string>
}

/**
 * Replaces a stream's host by its IP address if the system can't find it but DNS over HTTPS can. Not for https, where
 * the certificate needs the name.
 */
export async function resolveStreamHost(
  address: string,
  headers: Headers,
  resolve: (host: string) => Promise<string[]>,
  systemResolvesHost: (host: string) => Promise<boolean>,
): Promise<ResolvedStreamAddress> {
  const url = URL.parse(address)
  if (url && canBeLookedUp(url) && !(await systemResolvesHost(url.hostname))) {
    const [found] = await resolve(url.hostname)
    if (found !== undefined) return atAddress(url, found, headers)
  }
  return { address, headers: { ...headers } }
}

export function canBeLookedUp({ protocol, hostname }: URL): boolean {
  return protocol === 'http:' && hostname !== '' && !isIpv4Literal(hostname) && !hostname.startsWith('[')
}

/** The same address with an IP address as its host. The `Host` header still tells the server the name. */
export function atAddress(url: URL, ipv4: string, headers: Headers | undefined): ResolvedStreamAddress {
  const moved = new URL(url)
  moved.hostname = ipv4
  return { address: moved.href, headers: mergeHeaders(headers, { Host: url.host }) }
}
