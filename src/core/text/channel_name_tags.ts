import { stripDecorations } from './title.ts'

export interface ChannelNameTags {
  displayName: string
  year: number | null
  /** The best of the qualities that the name tells. */
  quality: string | null
}

/** Takes a provider's name apart: "UK | SD: News 24" is "News 24" in SD. */
export function parseChannelNameTags(name: string): ChannelNameTags {
  const plain = stripDecorations(name)
  let quality = Infinity
  const note = (tag: string | undefined) => {
    const rank = qualities.indexOf(tag?.toUpperCase() ?? '')
    if (rank >= 0) quality = Math.min(quality, rank)
    return ' '
  }
  let rest = plain.replace(prefix, (_, first: string, second?: string) => {
    note(first)
    note(second)
    return ''
  })
  rest = rest.replace(bracketedTag, (_, tag: string) => note(tag)).replace(freeTag, (_, tag: string) => note(tag))
  const year = /\(((?:19|20)\d{2})\)\s*$/.exec(rest)
  if (year) rest = rest.slice(0, year.index)
  const displayName = rest.replace(/\s+/g, ' ').replace(edges, '')
  return {
    displayName: displayName || plain,
    year: year && Number(year[1]),
    quality: qualities[quality] ?? null,
  }
}

/** The best first. */
const qualities = ['4K', 'UHD', 'FHD', '1080P', 'HD', '720P', 'SD']
const tags = [...qualities, 'HEVC', 'H265', 'H264'].join('|')
const prefix = /^\s*([A-Za-z0-9]{2,6})\s*[-|:]\s*(?:([A-Z0-9]{2,6})\s*[-|:]\s*)?/
const bracketedTag = new RegExp(String.raw`[[({]\s*(${tags})\s*[\])}]`, 'gi')
const freeTag = new RegExp(String.raw`(?<=^|[\s\-|·])(${tags})(?=$|[\s\-|·])`, 'gi')
// The look-behind keeps long runs in the middle of a name from being scanned once for each of their characters.
const edges = /^[-|·\s]+|(?<![-|·\s])[-|·\s]+$/g
