import { stripDecorations, trimSeparators } from './title.ts'

export interface ChannelNameTags {
  displayName: string
  year: number | null
  /** The best quality that the name tells. */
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
  let rest = plain
    .replace(bracketedTag, (_, tag: string) => note(tag))
    .replace(freeTag, (_, tag: string) => note(tag))
    .replace(prefix, (_, first: string, second?: string) => {
      note(first)
      note(second)
      return ''
    })
  const year = /\(((?:19|20)\d{2})\)\s*$/.exec(rest)
  if (year) rest = rest.slice(0, year.index)
  const displayName = trimSeparators(rest)
  return {
    displayName: displayName || plain,
    year: year && Number(year[1]),
    quality: qualities[quality] ?? null,
  }
}

/** Qualities that names tell, the best first. */
const qualities = ['4K', 'UHD', 'FHD', '1080P', 'HD', '720P', 'SD']
const tags = [...qualities, 'HEVC', 'H265', 'H264'].join('|')
const mark = String.raw`(?=\d*[A-Z])[A-Z0-9]{2,6}`
const markEnd = String.raw`(?:\s*[|·:]|\s+-|-\s)[-|·:\s]*`
/** Tags before a name: "FR - ", "|FR| ", "UK | SD: ", but nothing of "Dune: Part Two", "ANT-MAN" and "300: Sparta". */
const prefix = new RegExp(
  String.raw`^[-|·\s]*(${mark}|[A-Za-z0-9]{2,6}(?=\s*\|))${markEnd}(?:(${mark})${markEnd})?(?=[^-|·:\s])`,
)
const bracketedTag = new RegExp(String.raw`[[({]\s*(${tags})\s*[\])}]`, 'gi')
const freeTag = new RegExp(String.raw`(?<=^|[\s\-|·])(${tags})(?=$|[\s\-|·])`, 'gi')
