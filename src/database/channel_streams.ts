import type { Channel } from './records.ts'

/** The provider's number of a channel's stream. Older rows have it in the address alone. */
export function xtreamStreamIdOrDerived(channel: Pick<Channel, 'xtreamStreamId' | 'streamUrl'>): string | null {
  return channel.xtreamStreamId || xtreamStreamIdFromUrl(channel.streamUrl)
}

/** Finds the stream's number in an address, such as 77 in "http://host/live/user/password/77.ts". */
export function xtreamStreamIdFromUrl(address: string): string | null {
  const segments = URL.parse(address)?.pathname.slice(1).split('/') ?? []
  const live = segments.indexOf('live')
  if (live < 0 || segments.length !== live + 4) return null
  const file = segments[live + 3]!
  const dot = file.lastIndexOf('.')
  return (dot > 0 ? file.slice(0, dot) : file) || null
}

/** Names of files that every channel has in a folder of its own: "index1.m3u8", "master_1080p.m3u8". */
const commonFile = /^(?:index|master|playlist|chunklist|manifest)\d?$|\d{3,4}p$/i

/** The part of an address that stays the same with a new login or token: mostly the number of the stream. */
export function streamNumber(address: string): string {
  const end = address.indexOf('?')
  const path = end < 0 ? address : address.slice(0, end)
  const start = path.lastIndexOf('/')
  // A dot before a digit begins no file extension, as in "udp/239.1.2.3:5000".
  let dot = path.indexOf('.', start)
  while (dot > 0 && isDigit(path.charCodeAt(dot + 1))) dot = path.indexOf('.', dot + 1)
  const file = path.slice(start + 1, dot < 0 ? undefined : dot)
  // Most files are called by a number alone. This quick check saves time with hundreds of thousands of addresses.
  if (isDigit(file.charCodeAt(0)) && isDigit(file.charCodeAt(file.length - 1))) return file
  if (/\d/.test(file) && !commonFile.test(file)) return file
  const folder = path.slice(path.lastIndexOf('/', start - 1) + 1)
  return folder + (/=\d+(?=&|$)/.exec(address)?.[0] ?? '')
}

const isDigit = (code: number) => code >= 48 && code <= 57
