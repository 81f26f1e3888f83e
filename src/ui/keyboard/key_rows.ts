import type { Language } from '../../core/translations/languages.ts'

/** What a field accepts: any text, a web address, or digits alone. */
export type TextKind = 'text' | 'address' | 'number'

export type KeyAction = 'shift' | 'signs' | 'alphabet' | 'delete' | 'clear' | 'caretLeft' | 'caretRight' | 'done'

export type Key = {
  /** How many letter keys the key is wide. */
  readonly width: number
} & ({ readonly text: string; readonly variants: readonly string[] } | { readonly action: KeyAction })

export interface PlacedKey {
  readonly key: Key
  /** Distance from the left edge. This and `width` are parts of the keyboard's width. */
  readonly x: number
  readonly width: number
}

export interface KeyboardLook {
  /** The language whose letters are shown. */
  alphabet: Language
  /** Shows signs in place of letters. */
  signs: boolean
  kind: TextKind
  /** True for a grid that suits arrow keys, with a column for keys that aren't text; false for the rows of a phone. */
  isTelevision: boolean
  isRightToLeft: boolean
  /** Adds the key that switches to a second alphabet. */
  hasOtherAlphabet: boolean
}

/**
 * Lays out the keys, from left to right. Letters and digits lie where people know them from other keyboards, in Arabic
 * too. The keys beside them change sides with the reading direction.
 */
export function keyRows(look: KeyboardLook): PlacedKey[][] {
  const { kind, isTelevision } = look
  if (kind === 'number') return digitRows(look)
  return isTelevision ? televisionRows(look) : phoneRows(look)
}

const alphabets: Record<Language, readonly [string, string, string]> = {
  en: ['qwertyuiop', 'asdfghjkl', 'zxcvbnm'],
  fr: ['azertyuiop', 'qsdfghjklm', 'wxcvbn'],
  es: ['qwertyuiop', 'asdfghjklñ', 'zxcvbnm'],
  ar: ['ضصثقفغعهخحج', 'شسيبلاتنمكط', 'ئذءؤرىةوزظد'],
}

const signRows = ['@#$%&*-+=_', '!?,.;:\'"/\\', '()[]{}<>|~^`'] as const

/** What each key offers while it is held, the likeliest first. */
const variants: Record<string, string> = {
  a: 'à â á ä æ ã å',
  c: 'ç',
  e: 'é è ê ë',
  i: 'î ï í ì',
  n: 'ñ',
  o: 'ô ó ö ò œ õ ø',
  u: 'ù û ú ü',
  y: 'ÿ ý',
  ا: 'أ إ آ',
  ل: 'لا لأ لإ',
  ي: 'ئ ى',
  و: 'ؤ',
  ه: 'ة',
  ب: 'پ',
  ف: 'ڤ',
  ج: 'چ',
  ك: 'گ',
  $: '€ £ ¥',
  '"': '« » “ ”',
  "'": '’ ‘',
  '?': '¿ ؟',
  '!': '¡',
  '-': '– —',
  ',': '، ;',
  '.': '… ·',
  'http://': 'https://',
  '.com': '.net .org .tv .info .m3u .xml',
}

const letter = (text: string, width = 1): Key => ({ text, width, variants: variants[text]?.split(' ') ?? [] })
const letters = (texts: string) => texts.split('').map((text) => letter(text))
const button = (action: KeyAction, width = 1): Key => ({ action, width })

const isLatin = (alphabet: Language) => alphabet !== 'ar'

/** Lays out ten columns of text, then two of keys that edit it. */
function televisionRows({ alphabet, signs, kind, isRightToLeft, hasOtherAlphabet }: KeyboardLook): PlacedKey[][] {
  const [top, middle, bottom] = alphabets[alphabet]
  const isAddress = kind === 'address'
  // Languages with fewer letters have room for one more sign in a row.
  const fill = (row: Key[], sign: string) => (row.length < 10 ? [...row, letter(sign)] : row)
  const text = signs
    ? signRows.map(letters)
    : isLatin(alphabet)
      ? [
          letters(top),
          fill(letters(middle), isAddress ? '@' : "'"),
          fill([button('shift'), ...letters(bottom), ...letters(isAddress ? '-_' : ',.')], isAddress ? '@' : "'"),
        ]
      : [letters(top), letters(middle), letters(bottom)]
  const lastRow = isAddress
    ? [letter('http://', 2), ...letters(':/.?=&'), letter('.com', 2)]
    : isLatin(alphabet)
      ? [...letters('@-'), letter(' ', 6), ...letters('_&')]
      : [...letters('-،'), letter(' ', 6), ...letters('.؟')]
  const actions = [
    [button('delete', 2)],
    [button('clear', 2)],
    [button('caretLeft'), button('caretRight')],
    hasOtherAlphabet ? [button('signs'), button('alphabet')] : [button('signs', 2)],
    [button('done', 2)],
  ]
  return [letters('1234567890'), ...text, lastRow].map((row, i) =>
    place([spread(row, 10), actions[i]!], { isRightToLeft, units: 12 }),
  )
}

function phoneRows({ alphabet, signs, kind, isRightToLeft, hasOtherAlphabet }: KeyboardLook): PlacedKey[][] {
  const [top, middle, bottom] = alphabets[alphabet]
  const row = (...parts: Key[][]) => place(parts, { isRightToLeft, units: 10 })
  const lastLetters = signs
    ? letters(signRows[2])
    : // A phone has no room for ئ, which is a variant of ي there.
      letters(bottom.replace('ئ', ''))
  if (!signs && alphabet === 'fr') lastLetters.push(letter("'"))
  const comma = alphabet === 'ar' ? '،' : ','
  return [
    row(letters('1234567890')),
    row(letters(signs ? signRows[0] : top)),
    row(letters(signs ? signRows[1] : middle)),
    row(!signs && isLatin(alphabet) ? [button('shift', 1.5)] : [], lastLetters, [button('delete', 1.5)]),
    row(
      [button('signs', 1.5)],
      hasOtherAlphabet ? [button('alphabet')] : [],
      kind === 'address'
        ? [letter('http://', 2), ...letters(':/.'), letter('.com', 1.5)]
        : [letter(comma), letter(' ', hasOtherAlphabet ? 3.5 : 4.5), letter('.')],
      [button('done', 2)],
    ),
  ]
}

function digitRows({ isRightToLeft }: KeyboardLook): PlacedKey[][] {
  const rows = [
    [letters('123'), [button('delete')]],
    [letters('456'), [button('clear')]],
    [letters('789'), [button('caretLeft', 0.5), button('caretRight', 0.5)]],
    [[letter('0', 3)], [button('done')]],
  ]
  return rows.map((parts) => place(parts, { isRightToLeft, units: 4 }))
}

/**
 * Places the keys of a row. `parts` come in reading order, each with its keys from left to right. A short row stands in
 * the middle.
 */
function place(parts: Key[][], { isRightToLeft, units }: { isRightToLeft: boolean; units: number }): PlacedKey[] {
  const keys = (isRightToLeft ? parts.toReversed() : parts).flat()
  const total = widthOf(keys)
  const scale = 1 / Math.max(total, units)
  let x = Math.max(0, (1 - total * scale) / 2)
  return keys.map((key) => {
    const placed = { key, x, width: key.width * scale }
    x += placed.width
    return placed
  })
}

/** Stretches the keys of a row, so that it is as wide as the other rows. */
function spread(keys: Key[], units: number): Key[] {
  const scale = units / widthOf(keys)
  return keys.map((key) => ({ ...key, width: key.width * scale }))
}

const widthOf = (keys: readonly Key[]) => keys.reduce((sum, { width }) => sum + width, 0)
