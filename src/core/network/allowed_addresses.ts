/**
 * Who may open which kind of address. Lists, guides and streams come from strangers: they may name hosts, never a file,
 * a pipe or a device of this machine. A protocol that isn't in this table is refused. (Recordings are opened by
 * `ProgramFiles.locate`, which stays in the program's own folder.)
 *
 * - player: what a channel, film or episode may name, whether it plays here, on a receiver or in another program.
 * - host: what the host fetches, such as lists, pictures and all that redirects and HLS playlists lead to.
 * - ffmpeg, libmpv: what these open themselves. Everything else they read from our media port.
 * - converter: ffmpeg where it only reads from our media port.
 *
 * "opens" lets an address from a provider begin with the protocol. "inner" allows the protocol only for our media port,
 * or to carry another one, as tcp carries rtsp.
 */
// prettier-ignore
const table: Readonly<Record<string, readonly ('opens' | 'inner' | '')[]>> = {
  //        player   host     ffmpeg   libmpv   converter
  http:   ['opens', 'opens', '',      'inner', 'inner'],
  https:  ['opens', 'opens', '',      '',      ''],
  rtsp:   ['opens', '',      'opens', 'opens', ''],
  rtsps:  ['opens', '',      'opens', 'opens', ''],
  rtmp:   ['opens', '',      'opens', 'opens', ''],
  rtmps:  ['opens', '',      'opens', 'opens', ''],
  rtp:    ['opens', '',      'opens', 'opens', ''],
  udp:    ['opens', '',      'opens', 'opens', ''],
  srt:    ['opens', '',      'opens', 'opens', ''],
  // Windows Media, which ffmpeg couldn't pass on as a transport stream.
  mms:    ['opens', '',      '',      'opens', ''],
  mmsh:   ['opens', '',      '',      'opens', ''],
  tcp:    ['',      '',      'inner', 'inner', 'inner'],
  tls:    ['',      '',      'inner', 'inner', ''],
  srtp:   ['',      '',      'inner', 'inner', ''],
  crypto: ['',      '',      '',      'inner', 'inner'],
  data:   ['',      '',      '',      'inner', ''],
}
const openers = ['player', 'host', 'ffmpeg', 'libmpv', 'converter'] as const
type Opener = (typeof openers)[number]

export function mayOpen(opener: Opener, address: string): boolean {
  if (hasControls(address)) return false
  const url = URL.parse(address)
  // Other programs read the text as it is: with a space before it, an address would be the name of a file.
  if (!url?.hostname || !address.toLowerCase().startsWith(url.protocol)) return false
  return roleOf(opener, url.protocol.slice(0, -1)) === 'opens'
}

/**
 * Whether a text has control characters. Other programs may take one for the end of the address, and what follows for a
 * command. No real address has any, so such an address is neither opened nor stored.
 */
export const hasControls = (address: string) => !isPlain.test(address) && /\p{Cc}/u.test(address)

/** Matches nearly every address, and takes half the time of the full check. */
const isPlain = /^[ -~]*$/

/** Whether a channel, film or episode may have this address. */
export const isPlayableStreamAddress = (address: string) => mayOpen('player', address)

/** The protocols that `opener` may use, as the list that ffmpeg and libmpv expect. */
export function protocolsFor(opener: Opener): string {
  return Object.keys(table)
    .filter((protocol) => roleOf(opener, protocol))
    .join(',')
}

const roleOf = (opener: Opener, protocol: string) => table[protocol]?.[openers.indexOf(opener)]
