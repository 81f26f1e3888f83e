import { lookup } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'

const privateAddresses = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
] as const)
  privateAddresses.addSubnet(network, prefix, 'ipv4')
for (const [network, prefix] of [
  ['::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
  ['fec0::', 10],
  ['ff00::', 8],
] as const)
  privateAddresses.addSubnet(network, prefix, 'ipv6')

/** Whether this number leads to this machine or to others in its own network. An IPv6 address may hold an IPv4 one. */
export const isPrivate = (address: string) =>
  isIP(address) !== 0 && privateAddresses.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** A stranger's address would have led to a machine of this home. */
export class PrivateAddressRefused extends Error {
  readonly isName: boolean

  constructor(host: string) {
    super(`${host} is in the network of this home`)
    this.isName = numberIn(host) === null
  }
}

/** `hostname` as in a URL. A name is looked up as the connection is made, by `lookupPublic`. */
export function refusePrivateNumber(hostname: string) {
  const number = numberIn(hostname)
  if (number !== null && isPrivate(number)) throw new PrivateAddressRefused(hostname)
}

/** The system's look-up, without private addresses: whoever connects by it can't be led elsewhere by another answer. */
export const lookupPublic: LookupFunction = (host, options, callback) =>
  lookup(host, { ...options, all: true }, (error, found) => {
    const [first, ...others] = error ? [] : found.filter(({ address }) => !isPrivate(address))
    if (!first) callback(error ?? new PrivateAddressRefused(host), '')
    else if (options.all) callback(null, [first, ...others])
    else callback(null, first.address, first.family)
  })

/** Whether the host is here by its number: a look-up would tell what a stranger's DNS wants it to. */
export const isPrivateHost = (hostname: string) => hostname === 'localhost' || isPrivate(numberIn(hostname) ?? '')

function numberIn(hostname: string): string | null {
  const number = hostname.replace(/^\[|\]$/g, '')
  return isIP(number) === 0 ? null : number
}
