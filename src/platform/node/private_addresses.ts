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

/**
 * Networks in use both in homes and by internet providers, for their television servers. Such an address counts as
 * private only if this machine is in the same network.
 */
const sharedAddresses = new BlockList()
sharedAddresses.addSubnet('10.0.0.0', 8)
sharedAddresses.addSubnet('100.64.0.0', 10)
sharedAddresses.addSubnet('172.16.0.0', 12)
// Machines in a home have ordinary internet addresses in IPv6.
sharedAddresses.addSubnet('2000::', 3, 'ipv6')

/** Whether a numeric address leads to this machine or its own network. An IPv6 address may hold an IPv4 one. */
export function isPrivate(address: string): boolean {
  if (isIP(address) === 0) return false
  const family = isIP(address) === 6 ? 'ipv6' : 'ipv4'
  if (privateAddresses.check(address, family)) return true
  return sharedAddresses.check(address, family) && ownNetworks().check(address, family)
}

/**
 * The networks in which this machine has an address. They are read each time, since it may be carried to another home.
 */
function ownNetworks(): BlockList {
  const networks = new BlockList()
  for (const { address, family, cidr } of Object.values(networkInterfaces()).flatMap((found = []) => found)) {
    const prefix = Number(cidr?.split('/')[1] ?? (family === 'IPv6' ? 128 : 32))
    // Some machines know only their own IPv6 address (`/128`), but a home's network has at least 64 bits of addresses.
    if (family === 'IPv6') networks.addSubnet(address, Math.min(prefix, 64), 'ipv6')
    else networks.addSubnet(address, prefix)
  }
  return networks
}

/** Thrown when an address chosen by a stranger leads to a machine in this home. */
export class PrivateAddressRefused extends Error {
  readonly isName: boolean

  constructor(host: string) {
    super(`${host} is in the network of this home`)
    this.isName = numberIn(host) === null
  }
}

/**
 * Throws if `hostname`, written as in a URL, is a private numeric address. Names pass, since `lookupPublic` checks them
 * when the connection is made.
 */
export function refusePrivateNumber(hostname: string) {
  const number = numberIn(hostname)
  if (number !== null && isPrivate(number)) throw new PrivateAddressRefused(hostname)
}

/**
 * Asks the system for a host's addresses, and leaves out private ones. Connections must use this very answer, since a
 * second look-up could give another one.
 */
export const lookupPublic: LookupFunction = (host, options, callback) =>
  lookup(host, { ...options, all: true }, (error, found) => {
    const [first, ...others] = error ? [] : found.filter(({ address }) => !isPrivate(address))
    if (!first) callback(error ?? new PrivateAddressRefused(host), '')
    else if (options.all) callback(null, [first, ...others])
    else callback(null, first.address, first.family)
  })

/**
 * Whether a host is written as a private numeric address, or as "localhost". Names aren't looked up: a stranger's DNS
 * could answer anything.
 */
export const isPrivateHost = (hostname: string) => hostname === 'localhost' || isPrivate(numberIn(hostname) ?? '')

function numberIn(hostname: string): string | null {
  const number = hostname.replace(/^\[|\]$/g, '')
  return isIP(number) === 0 ? null : number
}
