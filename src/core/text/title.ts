/** A provider's name as shown: without country prefix and decorations, and with its quality tags apart. */
export interface TitleParts {
  title: string
  /** In upper case, in the order in which they stood in the name. */
  tags: readonly string[]
}

/** A channel's name as shown on screen. The user's own name for it stays as it is. */
export function normalisedTitle({ name, customName }: { name: string; customName: string | null }): TitleParts {
  return customName === null ? cleanTitleCached(name) : { title: customName, tags: noTags }
}

/** Cleans a name and remembers the result: lists ask for the same names at every redraw. */
export function cleanTitleCached(name: string): TitleParts {
  let parts = recent.get(name)
  if (parts) recent.delete(name)
  else parts = cleanTitle(name)
  recent.set(name, parts)
  if (recent.size > 8192) recent.delete(recent.keys().next().value!)
  return parts
}

// Results by name, the least recently used first.
const recent = new Map<string, TitleParts>()

export function cleanTitle(name: string): TitleParts {
  const plain = stripDecorations(name)
  if (plain === '') return { title: name, tags: noTags }
  const withTags = plain.replace(countryPrefix, '')

  const tags: string[] = []
  const bracketed = bracketedTag(withTags)
  let title = withTags.slice(0, bracketed?.start)
  if (title.includes('/')) title = title.replace(/\bHD\/RAW\b/gi, 'HD RAW')
  for (let found = trailingTag(title); found; found = trailingTag(title)) {
    if (!tags.includes(found.tag)) tags.unshift(found.tag)
    title = title.slice(0, endOfTitle(title, found.start))
  }
  if (bracketed) tags.push(bracketed.tag)

  title = title.trim()
  const isNothingButTags = isQualityTag(title) || endBefore(separator, title) === 0
  if (isNothingButTags) return { title: withTags.trim() || plain, tags: noTags }
  return { title, tags: tags.length > 0 ? tags : noTags }
}

/** Removes runs of "#", "=" and the like around a text. A text of nothing else stays, and so does "**NEW** Film". */
export function stripDecorations(text: string): string {
  let result = text.trim()
  for (let pass = 0; pass < 4; pass++) {
    let start = 0
    while (kinds[result.charCodeAt(start)]! & decoration) start++
    const end = endBefore(decoration, result)
    // A single "#" or the like at an end may belong to the name.
    if (start < 2 && end > result.length - 2) break
    const inside = result.slice(start, end)
    const isKept = (run: string) => run.length < 2 || inside.includes(run)
    const next = result
      .slice(isKept(result.slice(0, start)) ? 0 : start, isKept(result.slice(end)) ? undefined : end)
      .trim()
    if (next === '' || next === result) break
    result = next
  }
  return result
}

/** Removes separators at both ends of a text, unless they frame a tag: "|FR VIP| Film", "Film |VOSTFR|". */
export function trimSeparators(text: string): string {
  const folded = text.replace(/\s+/g, ' ').trim()
  const rest = framedStart.test(folded) ? folded : folded.replace(/^[-|·: ]+/, '')
  return rest.slice(0, endOfTitle(rest, rest.length))
}

/** Finds where the title ends in the text before `end`. Separators behind it are left out, unless they frame a tag. */
function endOfTitle(text: string, end: number): number {
  const behind = endBefore(blank, text, end)
  return text[behind - 1] === '|' && framedEnd.test(text.slice(0, behind)) ? behind : endBefore(separator, text, end)
}

const framedStart = /^\|[^|\s][^|]*\|\s*[^|\s]/
const framedEnd = /[^|\s]\s*\|[^|\s][^|]*\|$/

/** A country before a name: "UK: ", "DE|", "[FR] ", "|AR| ". */
const countryPrefix = /^(?:[[|(]\s*[A-Z0-9]{1,4}\s*[\]|)]|[A-Z0-9]{1,4}[:|])\s*/

const noTags: readonly string[] = []
export const qualityTags: ReadonlySet<string> = new Set(
  'HD UHD FHD SD 4K 8K RAW 60FPS 50FPS HEVC H264 H265 3840P 2160P 1080P 720P'.split(' '),
)

function isQualityTag(word: string): boolean {
  return word.length <= 5 && qualityTags.has(word.toUpperCase())
}

interface FoundTag {
  tag: string
  start: number
}

/** Finds the tag in "Sports [HD]". */
function bracketedTag(title: string): FoundTag | null {
  if (!title.endsWith(']') && !title.endsWith(')')) return null
  const start = Math.max(title.lastIndexOf('['), title.lastIndexOf('('))
  const word = title.slice(start + 1, -1).trim()
  return start >= 0 && isQualityTag(word) ? { tag: word.toUpperCase(), start } : null
}

/** Finds the tag in "Sports HD". */
function trailingTag(title: string): FoundTag | null {
  const end = endBefore(blank, title)
  const start = endBefore(letterOrDigit, title, end)
  const word = title.slice(start, end)
  const standsAlone = (kinds[title.charCodeAt(start - 1)]! & blank) !== 0
  return standsAlone && isQualityTag(word) ? { tag: word.toUpperCase(), start } : null
}

// The kinds of each character, as a table: patterns would slow down imports of hundreds of thousands of names.
const [decoration, separator, blank, letterOrDigit] = [1, 2, 4, 8] as const
const kinds = new Uint8Array(0x10000)
for (const [kind, characters] of [
  [decoration, '#=-.*_~'],
  [separator, '-|·:/'],
  [separator | blank, ' \t\n\v\f\r\u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a'],
  [separator | blank, '\u2028\u2029\u202f\u205f\u3000\ufeff'],
  [letterOrDigit, 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789'],
] as const) {
  for (let i = 0; i < characters.length; i++) kinds[characters.charCodeAt(i)]! |= kind
}

/** Goes back from `end` past all characters of this kind, and returns the place behind the last other character. */
function endBefore(kind: number, text: string, end = text.length): number {
  while (end > 0 && kinds[text.charCodeAt(end - 1)]! & kind) end--
  return end
}
