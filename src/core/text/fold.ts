/**
 * The form in which search compares texts: ligatures spelt out, letters without their accents, Arabic ones as people
 * type them in a hurry, printed apostrophes as typed ones, all in lower case. Stored in the `name_folded` columns, so a
 * change here needs a migration that folds them again.
 */
export function foldForSearch(text: string): string {
  // A short cut for plain names, since imports fold hundreds of thousands of them.
  if (!/[^ -_a-~]/.test(text)) return text.toLowerCase()
  const folded = text
    .replace(/[À-žآ-ئةىٱکی‘’ʼ´`]/g, (letter) => baseLetters.get(letter) ?? letter)
    .normalize('NFD')
    .replace(signs, '')
    .toLowerCase()
  // NFD has also taken apart the syllables of Korean and Japanese. NFC puts them together again.
  return /[\u1100-\uffff]/.test(folded) ? folded.normalize('NFC') : folded
}

/**
 * The signs that folding removes: accents, Arabic vowel signs, the lone hamza, and the stroke that lengthens an Arabic
 * word.
 */
const signs = /[\u0300-\u036f\u064b-\u0655\u0670\u0621\u0640]+/g

const lettersByBase = {
  a: 'ÀÁÂÃÄÅĀĂĄàáâãäåāăą',
  ae: 'Ææ',
  c: 'ÇĆĈĊČçćĉċč',
  d: 'ĎĐÐďđð',
  e: 'ÈÉÊËĒĔĖĘĚèéêëēĕėęě',
  g: 'ĜĞĠĢĝğġģ',
  h: 'ĤĦĥħ',
  i: 'ÌÍÎÏĨĪĬĮİìíîïĩīĭįı',
  ij: 'Ĳĳ',
  j: 'Ĵĵ',
  k: 'Ķķ',
  l: 'ĹĻĽŁĺļľł',
  n: 'ÑŃŅŇñńņň',
  o: 'ÒÓÔÕÖØŌŎŐòóôõöøōŏő',
  oe: 'Œœ',
  r: 'ŔŖŘŕŗř',
  s: 'ŚŜŞŠśŝşš',
  ss: 'ß',
  t: 'ŢŤŦţťŧ',
  th: 'Þþ',
  u: 'ÙÚÛÜŨŪŬŮŰŲùúûüũūŭůűų',
  w: 'Ŵŵ',
  y: 'ÝŶŸýÿŷ',
  z: 'ŹŻŽźżž',
  ا: 'آأإٱ',
  و: 'ؤ',
  ي: 'ئىی',
  ه: 'ة',
  ك: 'ک',
  "'": '‘’ʼ´`',
}

const baseLetters = new Map(
  Object.entries(lettersByBase).flatMap(([base, letters]) => Array.from(letters, (letter) => [letter, base] as const)),
)
