import { lookup } from 'node:dns/promises'
import type { DohResolver } from '../core/network/doh_resolver.ts'
import { resolveStreamHost } from '../core/network/stream_host.ts'
import { within } from '../core/state/within.ts'
import type { HostLookupService } from '../platform/contracts.ts'

export class HostLookup implements HostLookupService {
  readonly #resolver: DohResolver

  constructor(resolver: DohResolver) {
    this.#resolver = resolver
  }

  resolve(host: string) {
    return this.#resolver.resolve(host)
  }

  resolveStreamHost(address: string, headers: Readonly<Record<string, string>>) {
    return resolveStreamHost(address, headers, (host) => this.resolve(host), systemResolvesHost)
  }
}

/** Whether the system finds an IPv4 address of the host within three seconds. */
export async function systemResolvesHost(host: string): Promise<boolean> {
  try {
    const addresses = await within(3000, lookup(host, { all: true }))
    return (addresses ?? []).some(({ family }) => family === 4)
  } catch {
    return false // an unknown name
  }
}
