import { lookup } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { networkInterfaces } from 'node:os'

const privateAddresses = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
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

/** Networks of homes, and of access providers, whose customers get their television from there. */
const sharedAddresses = new BlockList()
sharedAddresses.addSubnet('10.0.0.0', 8)
sharedAddresses.addSubnet('100.64.0.0', 10)
sharedAddresses.addSubnet('172.16.0.0', 12)
// Every IPv6 address of a home is one of the internet, too.
sharedAddresses.addSubnet('2000::', 3, 'ipv6')

/** Whether this number leads to this machine or to others in its own network. An IPv6 address may hold an IPv4 one. */
export function isPrivate(address: string): boolean {
  if (isIP(address) === 0) return false
  const family = isIP(address) === 6 ? 'ipv6' : 'ipv4'
  if (privateAddresses.check(address, family)) return true
  return sharedAddresses.check(address, family) && ownNetworks().check(address, family)
}

/** The networks in which this machine has an address now: it may be carried from one to another. */
function ownNetworks(): BlockList {
  const networks = new BlockList()
  for (const { address, family, cidr } of Object.values(networkInterfaces()).flatMap((found = []) => found)) {
    const prefix = Number(cidr?.split('/')[1] ?? (family === 'IPv6' ? 128 : 32))
    // A router may give out single IPv6 addresses, but no home has less than 64 bits of them.
    if (family === 'IPv6') networks.addSubnet(address, Math.min(prefix, 64), 'ipv6')
    else networks.addSubnet(address, prefix)
  }
  return networks
}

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
