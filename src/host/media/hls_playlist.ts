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
  let number = Number(/^#EXT-X-MEDIA-SEQUENCE:(\d+)/m.exec(playlist)?.[1] ?? 0)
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

/** A rendition with its address. Each line fits in one way only, or a list without an address would take for ever. */
const renditions = /^#EXT-X-STREAM-INF:.*\r?\n(?:(?:#.*|[^\S\r\n]*)\r?\n)*.+$/gm

/** ffmpeg would open all renditions. */
export function firstRendition(playlist: string): string {
  let count = 0
  return playlist.replace(renditions, (rendition) => (count++ === 0 ? rendition : ''))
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
