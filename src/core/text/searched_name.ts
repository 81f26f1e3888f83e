import { qualityTags } from './title.ts'

/**
 * Tells how well a name fits the text that is searched for: 0 if the text is the whole name, 1 if it stands there as
 * words of its own, 2 if it is any part of the name, or if each of its words begins a word there, and otherwise 3. Both
 * texts must be folded by `foldForSearch`.
 */
export function rankName(text: string, name: string): number {
  // The same text is compared with thousands of names.
  if (last?.text !== text) last = { text, rank: rankerOf(text) }
  return last.rank(name)
}

let last: { text: string; rank: (name: string) => number } | null = null

const letter = String.raw`[\p{L}\p{M}\p{N}]`
const signs = String.raw`[^\p{L}\p{M}\p{N}]+`
/** What stands between two words. It may hold an "and", which other names have as a sign: "Tom & Jerry". */
const gap = `${signs}(?:(?:and|et|y)${signs})?`

/** The words of a folded text. "S.W.A.T." is one word, "Spider-Man" are two. */
export const searchedWords = (text: string): string[] =>
  text
    .replace(/['.·*]/g, '')
    .split(new RegExp(gap, 'u'))
    .filter(Boolean)

/**
 * What may stand before a whole name: "EN - ", "|FR| ", "UK: ", "★ ", and the article in "L'Été". Only a few spaces are
 * looked at, since a name may have thousands.
 */
const before = String.raw`(?:^(?:..: ?)?|[|\])>'\u2010-\u2bff] {0,3}| - )`
/** What may stand behind a whole name: " (2009)", ", 2009", " [4K]", " HD". */
const after = String.raw`[ ,-]*(?:$|[(\[\{\|]|(?:(?:19|20)\d\d|${[...qualityTags].join('|').toLowerCase()})(?!${letter}))`

function rankerOf(text: string): (name: string) => number {
  const words = searchedWords(text)
  // Many people leave out the signs within a word, as in "Ocean's" and "Spider-Man", or write two words as one.
  const spelt = (word: string, left: string) => Array.from(word).join(`[${left}]?`)
  const typed = words.map((word) => spelt(word, " '.·*-")).join(`(?:${gap})?`)
  const own = new RegExp(`(?<!${letter})${typed}(?!${letter})`, 'u')
  // What follows a colon may be a subtitle ("Dune: Part Two"). It counts as a whole name only where the name ends.
  const whole = new RegExp(`(?<=${before})${typed}(?=${after})|(?<=: ?)${typed}(?= \\(|$)`, 'u')
  // Arabic words may have an article before them, so only in Latin letters the typed word has to begin a word.
  const begun = words.map((word) => new RegExp(`(?<![a-z0-9])${spelt(word, "'.·*-")}`, 'u'))
  return (name) => {
    if (words.length > 0 && own.test(name)) return whole.test(name) ? 0 : 1
    return name.includes(text) || begun.every((word) => word.test(name)) ? 2 : 3
  }
}
