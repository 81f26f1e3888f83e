import type { HttpResponse } from '../../core/network/http.ts'
import { readText } from '../../core/network/response_body.ts'

export const isHlsPlaylist = (text: string) => text.trimStart().startsWith('#EXTM3U')

export const readPlaylist = (answer: HttpResponse) => readText(answer, 16 * 1024 * 1024)

/**
 * The playlist with all that it names led through us: `lead` gets absolute addresses, and the name of the place, which a
 * later edition keeps. What isn't on the web is left out, or a provider could have files of this machine played.
 */
export function rewritePlaylist(
  playlist: string,
  address: string,
  lead: (address: string, place: string) => string,
): string {
  let number = firstNumber(playlist)
  const led = (named: string, place: string) => {
    const url = URL.parse(named.trim(), address)
    return url?.protocol === 'http:' || url?.protocol === 'https:' ? lead(url.href, place) : ''
  }
  return playlist
    .split(/\r?\n/)
    .map((line) =>
      line.startsWith('#')
        ? line.replace(
            /(URI=)"([^"]*)"/g,
            (_, name: string, named: string) => `${name}"${led(named, number + line.replace(named, ''))}"`,
          )
        : line.trim() && led(line, String(number++)),
    )
    .join('\n')
}

/** None while the stream goes on. */
export function playlistSeconds(playlist: string): number | null {
  if (!playlist.includes('#EXT-X-ENDLIST')) return null
  return [...playlist.matchAll(/^#EXTINF:([\d.]+)/gm)].reduce((sum, [, seconds]) => sum + Number(seconds), 0)
}

/** From the segment on that holds this moment. Gives also how much is left out. */
export function playlistFrom(playlist: string, seconds: number): { text: string; leftOutSeconds: number } {
  let number = firstNumber(playlist)
  let end = 0
  let leftOutSeconds = 0
  const rest = playlist.replace(/^#EXTINF:([\d.]+).*\n(?:#.*\n)*.*\n?/gm, (segment, duration: string) => {
    end += Number(duration)
    if (end > seconds) return segment
    number++
    leftOutSeconds = end
    return ''
  })
  if (leftOutSeconds === 0) return { text: playlist, leftOutSeconds }
  const text = rest
    .replace(/^#EXT-X-MEDIA-SEQUENCE:.*\n/m, '')
    .replace('#EXTM3U', `#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:${number}`)
  return { text, leftOutSeconds }
}

const firstNumber = (playlist: string) => Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)/m.exec(playlist)?.[1] ?? 0)

/** A rendition with its address. Each line fits in one way only, or a list without an address would take for ever. */
const renditions = /^#EXT-X-STREAM-INF:.*\r?\n(?:(?:#.*|[^\S\r\n]*)\r?\n)*.+$/gm

/** In their order; none where the playlist itself lists the segments. */
export const renditionAddresses = (playlist: string, base: string): string[] =>
  (playlist.match(renditions) ?? []).map(
    (rendition) => URL.parse(rendition.slice(rendition.lastIndexOf('\n')).trim(), base)?.href ?? '',
  )

/** ffmpeg would open all renditions. */
export function withOneRendition(playlist: string, place: number): string {
  let count = 0
  return playlist.replace(renditions, (rendition) => (count++ === place ? rendition : ''))
}

/** With what this segment is encrypted. */
export function findSegmentKey(playlist: string, base: string, segment: string) {
  let key = { address: '', iv: '' }
  let found: typeof key | null = null
  rewritePlaylist(playlist, base, (address, place) => {
    if (place.includes('#EXT-X-KEY:METHOD=AES-128')) key = { address, iv: /IV=0x([\da-f]+)/i.exec(place)?.[1] ?? '' }
    // Where nothing else is said, the segment's number is the beginning.
    else if (address === segment) found = { ...key, iv: key.iv || Number(place).toString(16) }
    return ''
  })
  return found as typeof key | null
}

const codecNames: readonly [RegExp, mime: string][] = [
  [/hvc1|hev1|dvh1|dvhe/, 'video/hevc'],
  [/ac-3/, 'audio/ac3'],
  [/ec-3/, 'audio/eac3'],
]

/** Whether each rendition has a codec that only some browsers decode, and ours isn't among them. */
export function isAllUndecodable(playlist: string, decodes: readonly string[]): boolean {
  const all = playlist.match(renditions) ?? []
  const isUndecodable = (rendition: string) => {
    const [, codecs = ''] = /CODECS="([^"]*)"/.exec(rendition) ?? []
    return codecNames.some(([name, mime]) => name.test(codecs) && !decodes.includes(mime))
  }
  return all.length > 0 && all.every(isUndecodable)
}
