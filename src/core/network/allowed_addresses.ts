/**
 * Every address that is opened, and by whom. Lists, guides and streams come from strangers: they may name hosts, never
 * a file, a pipe or a device of this machine. So what isn't in this table is refused. (Recordings are found by
 * `ProgramFiles.locate`, in the program's own folder alone.)
 *
 * - player: what a channel, film or episode may name, whether it plays here, on a receiver or in another program.
 * - host: what we fetch, such as lists, pictures and all that redirects and HLS playlists lead to; also the browser.
 * - ffmpeg, libmpv: what they get as it is. Everything else they read from our media port.
 * - converter: ffmpeg where it only reads from our media port.
 *
 * "inner" stands for what they may use underneath such an address, or where the stream itself leads on.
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
  // Other programs read it as it stands: with a blank before it, it would be the name of a file.
  if (!url?.hostname || !address.toLowerCase().startsWith(url.protocol)) return false
  return roleOf(opener, url.protocol.slice(0, -1)) === 'opens'
}

/**
 * Control characters: other programs may take them for the end of a line or text, and what follows for an order. No real
 * address has them, so one with them is neither opened nor kept.
 */
export const hasControls = (address: string) => !isPlain.test(address) && /\p{Cc}/u.test(address)

/** Holds for nearly all, and is told in half the time. */
const isPlain = /^[ -~]*$/

/** Whether a channel, film or episode may have this address. */
export const isPlayableStreamAddress = (address: string) => mayOpen('player', address)

/** All that it may have to do with, as ffmpeg and libmpv want to be told. */
export function protocolsFor(opener: Opener): string {
  return Object.keys(table)
    .filter((protocol) => roleOf(opener, protocol))
    .join(',')
}

const roleOf = (opener: Opener, protocol: string) => table[protocol]?.[openers.indexOf(opener)]
