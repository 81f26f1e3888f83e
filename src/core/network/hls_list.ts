import { hasControls, mayOpen } from './allowed_addresses.ts'

/**
 * An HLS playlist, which lists either a stream's variants or its segments. Addresses are absolute, or empty if the
 * playlist names none that may be opened.
 */
export interface HlsList {
  /** The playlist's own address. The names in it may be relative to this. */
  readonly address: string
  /** The lines that were understood, for whoever passes the playlist on. */
  readonly lines: readonly HlsLine[]
  readonly variants: readonly HlsVariant[]
  readonly renditions: readonly HlsRendition[]
  readonly segments: readonly HlsSegment[]
  /** The first segment's number. A segment keeps its number each time the playlist is read again. */
  readonly firstNumber: number
  /** The duration of the longest segment, or null if the playlist doesn't tell. */
  readonly targetSeconds: number | null
  /** No more segments will come. */
  readonly isComplete: boolean
}

export interface HlsLine {
  readonly text: string
  /** The index of the variant or segment that the line belongs to or comes before. */
  readonly place: number
}

export interface HlsVariant {
  readonly address: string
  readonly bandwidth: number
  /** The picture's width, or null if the playlist doesn't tell. */
  readonly width: number | null
  readonly codecs: string
  readonly soundGroup: string | null
}

/** A track of sound or subtitles to choose from, for the variants that name its group. */
export interface HlsRendition {
  /** The kind of track, such as "AUDIO". */
  readonly type: string
  readonly group: string
  /** Empty if the track is part of the variants themselves. */
  readonly address: string
}

export interface HlsSegment {
  readonly address: string
  readonly seconds: number
  /** The part of the file that makes up the segment, or null for the whole file. */
  readonly bytes: { readonly start: number; readonly length: number } | null
  /** Times and codecs may begin anew with this segment. */
  readonly isBreak: boolean
  /** The segment needs another file before it, without which it can't be played. */
  readonly hasHead: boolean
  readonly key: HlsKey | null
}

export interface HlsKey {
  /** The cipher, such as "AES-128". */
  readonly method: string
  readonly address: string
  /** The initialisation vector in hexadecimal. Null stands for the segment's number. */
  readonly iv: string | null
}

export const isHlsList = (text: string) => text.trimStart().startsWith('#EXTM3U')

/**
 * The index of the segment at this address that begins with this byte, or -1. The address alone isn't enough, since
 * segments may be parts of one file.
 */
export const placeOfSegment = ({ segments }: HlsList, wanted: string, firstByte: number): number =>
  segments.findIndex(({ address, bytes }) => address === wanted && (!bytes || bytes.start === firstByte))

/**
 * Whether a channel has begun to count its segments anew, as after a restart of its encoder. If the numbers are only
 * slightly below `next`, the expected one, the playlist is outdated.
 */
export const countsAnew = ({ firstNumber, segments }: HlsList, next: number): boolean =>
  firstNumber + 2 * segments.length < next

/** Reads a playlist as forgivingly as players do: spaces, empty lines and addresses without a tag do no harm. */
export function readHlsList(text: string, address: string): HlsList {
  const all = text.split('\n').map((line) => line.trim())
  const announcement = all.some((line) => line.startsWith('#EXT-X-STREAM-INF:')) ? '#EXT-X-STREAM-INF' : '#EXTINF'
  const lines: HlsLine[] = []
  const variants: HlsVariant[] = []
  const renditions: HlsRendition[] = []
  const segments: HlsSegment[] = []
  /** The tags that hold for the next line. */
  const tags = new Map<string, string>()
  for (const line of all) {
    const place = variants.length + segments.length
    if (line.startsWith('#')) {
      const [tag] = line.split(':', 1)
      const value = line.slice(tag!.length + 1)
      tags.set(tag!, value)
      if (tag === '#EXT-X-MEDIA') renditions.push(renditionOf(value, address))
    } else if (!line || !tags.has(announcement)) continue
    else {
      const url = webAddress(line, address)
      if (announcement === '#EXTINF') segments.push(segmentOf(url, tags, address, segments.at(-1)))
      else variants.push(variantOf(url, tags.get(announcement)))
      for (const tag of tagsOfOne) tags.delete(tag)
    }
    lines.push({ text: line, place })
  }
  return {
    address,
    lines,
    variants,
    renditions,
    segments,
    firstNumber: numberIn(tags.get('#EXT-X-MEDIA-SEQUENCE')),
    targetSeconds: numberIn(tags.get('#EXT-X-TARGETDURATION')) || null,
    isComplete: tags.has('#EXT-X-ENDLIST'),
  }
}

/**
 * The absolute address of what a playlist names, or an empty text if that isn't on the web: a provider mustn't make the
 * program open files of this machine.
 */
export function webAddress(named: string, base: string): string {
  const url = named && !hasControls(named) ? URL.parse(named, base) : null
  return url && mayOpen('host', url.href) ? url.href : ''
}

/** Tags that hold for one variant or segment only. Other tags stay in force for all that follow. */
const tagsOfOne = ['#EXT-X-STREAM-INF', '#EXTINF', '#EXT-X-BYTERANGE', '#EXT-X-DISCONTINUITY']

function variantOf(address: string, value: string | undefined): HlsVariant {
  const attributes = attributesOf(value)
  return {
    address,
    bandwidth: numberIn(attributes.get('BANDWIDTH')),
    width: numberIn(attributes.get('RESOLUTION')) || null,
    codecs: attributes.get('CODECS') ?? '',
    soundGroup: attributes.get('AUDIO') ?? null,
  }
}

function renditionOf(value: string, base: string): HlsRendition {
  const attributes = attributesOf(value)
  return {
    type: attributes.get('TYPE') ?? '',
    group: attributes.get('GROUP-ID') ?? '',
    address: webAddress(attributes.get('URI') ?? '', base),
  }
}

function segmentOf(
  address: string,
  tags: ReadonlyMap<string, string>,
  base: string,
  before: HlsSegment | undefined,
): HlsSegment {
  const [length, start] = tags.get('#EXT-X-BYTERANGE')?.split('@') ?? []
  const { bytes } = before?.address === address ? before : { bytes: null }
  return {
    address,
    seconds: numberIn(tags.get('#EXTINF')),
    bytes: length
      ? { start: start ? numberIn(start) : bytes ? bytes.start + bytes.length : 0, length: numberIn(length) }
      : null,
    isBreak: tags.has('#EXT-X-DISCONTINUITY'),
    hasHead: tags.has('#EXT-X-MAP'),
    key: keyOf(tags.get('#EXT-X-KEY'), base),
  }
}

function keyOf(value: string | undefined, base: string): HlsKey | null {
  const attributes = attributesOf(value)
  const method = attributes.get('METHOD')?.toUpperCase() ?? 'NONE'
  if (method === 'NONE') return null
  const iv = attributes.get('IV')?.replace(/^0x/i, '') ?? null
  return { method, address: webAddress(attributes.get('URI') ?? '', base), iv }
}

/** The attributes in a tag's value. Commas in quotes don't separate them. */
const attributesOf = (value = '') =>
  new Map(
    Array.from(value.matchAll(/(?<![\w-])([\w-]+)=(?:"([^"]*)"?|([^\s,]*))/g), ([, name, quoted, plain]) => [
      name!,
      quoted ?? plain!,
    ]),
  )

/** The number at the start of a text, or 0. What follows it, such as a title, is ignored. */
const numberIn = (text = '') => Math.max(0, Number.parseFloat(text) || 0)
