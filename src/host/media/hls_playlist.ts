import type { HttpResponse } from '../../core/network/http.ts'
import { readHlsList, webAddress, type HlsLine, type HlsList } from '../../core/network/hls_list.ts'
import { readText } from '../../core/network/response_body.ts'

export const readPlaylist = async (answer: HttpResponse) =>
  readHlsList(await readText(answer, 16 * 1024 * 1024), answer.url)

/**
 * The text of a playlist in which `lead` replaces each address. `lead` also gets a text for the address's place, which
 * stays the same when the playlist is read again.
 */
export function rewritePlaylist(
  { address, lines, firstNumber }: HlsList,
  lead: (address: string, place: string) => string,
): string {
  const led = (named: string, place: string) => {
    const url = webAddress(named, address)
    return url && lead(url, place)
  }
  return lines
    .map(({ text, place }) => {
      const number = firstNumber + place
      if (!text.startsWith('#')) return led(text, String(number))
      return text.replace(/URI=(?:"([^"]*)"?|([^\s,]*))/g, (_, quoted: string | undefined, plain: string) => {
        const named = quoted ?? plain
        return `URI="${led(named, number + text.replace(named, ''))}"`
      })
    })
    .join('\n')
}

/** The length of a film, or null for a stream that goes on. */
export const playlistSeconds = ({ isComplete, segments }: HlsList): number | null =>
  isComplete ? segments.reduce((sum, { seconds }) => sum + seconds, 0) : null

/** The playlist without the segments that end before this second, and how long those last together. */
export function playlistFrom(list: HlsList, seconds: number): { list: HlsList; leftOutSeconds: number } {
  let count = 0
  let leftOutSeconds = 0
  for (const segment of list.segments) {
    if (leftOutSeconds + segment.seconds > seconds) break
    leftOutSeconds += segment.seconds
    count++
  }
  if (count === 0) return { list, leftOutSeconds }
  const { bytes } = list.segments[count] ?? {}
  const lines = linesWithout(list, (place) => place < count)
    .filter(({ text }) => !text.startsWith('#EXT-X-MEDIA-SEQUENCE:'))
    .map(({ text, place }) => {
      // A segment may begin in the same file where the one before it ends. If the earlier one is left out, the later
      // one must name its first byte.
      const isMoved = bytes && place === count && text.startsWith('#EXT-X-BYTERANGE:')
      return { text: isMoved ? `#EXT-X-BYTERANGE:${bytes.length}@${bytes.start}` : text, place }
    })
  lines.splice(1, 0, { text: `#EXT-X-MEDIA-SEQUENCE:${list.firstNumber + count}`, place: 0 })
  return { list: { ...list, lines }, leftOutSeconds }
}

/** The playlist with only one variant and its sound, since ffmpeg would open all of them. */
export function withOneVariant(list: HlsList, wanted: number): HlsList {
  const { soundGroup = null } = list.variants[wanted] ?? {}
  const isOtherSound = ({ text }: HlsLine) =>
    soundGroup !== null && /^#EXT-X-MEDIA:.*TYPE=AUDIO/.test(text) && !text.includes(`GROUP-ID="${soundGroup}"`)
  const lines = linesWithout(list, (place) => place !== wanted)
  return list.variants.length > 0 ? { ...list, lines: lines.filter((line) => !isOtherSound(line)) } : list
}

/**
 * The lines of a playlist without some of its variants or segments. Lines that also hold for later segments, such as a
 * key, stay.
 */
const linesWithout = ({ lines }: HlsList, isLeftOut: (place: number) => boolean): HlsLine[] =>
  lines.filter(({ text, place }) => !isLeftOut(place) || !/^(?!#)|^#EXT(?:INF|-X-BYTERANGE|-X-STREAM-INF):/.test(text))

/** The greatest width of a chosen variant, in pixels. A picture that ffmpeg encodes is no wider either. */
const mostWidth = 1920
/** The share of a line's speed that a variant may need on average. Some scenes need more, and would halt. */
const usableShare = 0.8

/** The index of the best variant for a line that carries `lineBits` per second. */
export function bestVariantPlace({ variants }: HlsList, lineBits: number): number {
  const byQuality = variants.toSorted((a, b) => b.bandwidth - a.bandwidth)
  const best = byQuality.find(
    ({ width, bandwidth }) => (width ?? 0) <= mostWidth && bandwidth <= usableShare * lineBits,
  )
  return Math.max(0, variants.indexOf(best ?? byQuality.at(-1)!))
}

/** Whether a playlist's keys can't simply be fetched: only players with the provider's licence get them. */
export const isProtected = ({ segments }: HlsList) =>
  segments.some(({ key }) => key && key.method !== 'AES-128' && !key.address)

const codecNames: readonly [RegExp, mime: string][] = [
  [/hvc1|hev1|dvh1|dvhe/, 'video/hevc'],
  [/ac-3/, 'audio/ac3'],
  [/ec-3/, 'audio/eac3'],
]

/** Whether each variant has a codec that only some browsers decode, and ours isn't among them. */
export const isAllUndecodable = ({ variants }: HlsList, decodes: readonly string[]): boolean =>
  variants.length > 0 &&
  variants.every(({ codecs }) => codecNames.some(([name, mime]) => name.test(codecs) && !decodes.includes(mime)))
