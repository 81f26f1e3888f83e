/**
 * The form that search compares: ligatures spelt out, accented Latin letters as their base letters, all in lower case.
 * Stored in the `name_folded` columns, so a change here needs a migration that folds them again.
 */
export function foldForSearch(text: string): string {
  return text.replace(/[À-ž]/g, (letter) => baseLetters.get(letter) ?? letter).toLowerCase()
}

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
}

const baseLetters = new Map(
  Object.entries(lettersByBase).flatMap(([base, letters]) => Array.from(letters, (letter) => [letter, base] as const)),
)
