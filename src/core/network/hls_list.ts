import { hasControls, mayOpen } from './allowed_addresses.ts'

/** A list of HLS, either of a stream's variants or of its segments. Addresses are absolute, and empty where there is none. */
export interface HlsList {
  /** What it names may be relative to this. */
  readonly address: string
  /** All that came, for who passes it on. */
  readonly lines: readonly HlsLine[]
  readonly variants: readonly HlsVariant[]
  readonly renditions: readonly HlsRendition[]
  readonly segments: readonly HlsSegment[]
  /** The first segment's. Each keeps its number in later lists. */
  readonly firstNumber: number
  /** The longest segment; none where it isn't told. */
  readonly targetSeconds: number | null
  /** Nothing follows. */
  readonly isComplete: boolean
}

export interface HlsLine {
  readonly text: string
  /** Of the variant or segment that it belongs to, or comes before. */
  readonly place: number
}

export interface HlsVariant {
  readonly address: string
  readonly bandwidth: number
  /** Of its picture; none where it isn't told. */
  readonly width: number | null
  readonly codecs: string
  readonly soundGroup: string | null
}

/** Sound or subtitles to choose from, for the variants that name their group. */
export interface HlsRendition {
  /** Such as "AUDIO". */
  readonly type: string
  readonly group: string
  /** None where it is part of the variants themselves. */
  readonly address: string
}

export interface HlsSegment {
  readonly address: string
  readonly seconds: number
  /** None where it is all that its address gives. */
  readonly bytes: { readonly start: number; readonly length: number } | null
  /** Time and codecs may begin anew. */
  readonly isBreak: boolean
  /** The segment can't be played without another file, which comes first. */
  readonly hasHead: boolean
  readonly key: HlsKey | null
}

export interface HlsKey {
  /** Such as "AES-128". */
  readonly method: string
  readonly address: string
  /** Hexadecimal. By itself the segment's number. */
  readonly iv: string | null
}

export const isHlsList = (text: string) => text.trimStart().startsWith('#EXTM3U')

/** Takes what players take: spaces, empty lines and addresses that nothing announces do no harm. */
export function readHlsList(text: string, address: string): HlsList {
  const all = text.split('\n').map((line) => line.trim())
  const announcement = all.some((line) => line.startsWith('#EXT-X-STREAM-INF:')) ? '#EXT-X-STREAM-INF' : '#EXTINF'
  const lines: HlsLine[] = []
  const variants: HlsVariant[] = []
  const renditions: HlsRendition[] = []
  const segments: HlsSegment[] = []
  /** What was last said, until it no longer holds. */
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

/** None for what isn't on the web, or a provider could have files of this machine played. */
export function webAddress(named: string, base: string): string {
  const url = named && !hasControls(named) ? URL.parse(named, base) : null
  return url && mayOpen('host', url.href) ? url.href : ''
}

/** These tell of one variant or segment alone; all other tags hold on. */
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

/** Values may hold commas in quotes. */
const attributesOf = (value = '') =>
  new Map(
    Array.from(value.matchAll(/(?<![\w-])([\w-]+)=(?:"([^"]*)"?|([^\s,]*))/g), ([, name, quoted, plain]) => [
      name!,
      quoted ?? plain!,
    ]),
  )

/** What follows it, such as a title, doesn't count. */
const numberIn = (text = '') => Math.max(0, Number.parseFloat(text) || 0)
