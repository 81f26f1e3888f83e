/**
 * What a text says whose provider has escaped it for web pages: "Tom &amp; Jerry", "L&#39;&eacute;t&eacute;". To be called
 * once for each text that comes in, and never for addresses.
 */
export function decodeEntities(text: string): string {
  // Half a character, as in a cut text, can't be stored as it is.
  return text.includes('&') ? withoutControls(text.replace(reference, decodeReference).toWellFormed()) : text
}

/** For names, which are shown everywhere: nothing is left that would control a terminal. */
export const withoutControls = (text: string) => (control.test(text) ? text.replace(controls, '') : text)

// oxlint-disable-next-line no-control-regex
const control = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/
const controls = new RegExp(control, 'g')

const reference = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z][a-z\d]{1,7}));/gi

function decodeReference(whole: string, decimal?: string, hexadecimal?: string, name = ''): string {
  const number = decimal ? Number(decimal) : Number.parseInt(hexadecimal ?? '', 16)
  const code = number >= 0 ? number : (codes.get(name) ?? codes.get(name.toLowerCase()))
  if (code === undefined || code > 0x10ffff) return whole
  // Numbers of the old Windows letters, as pages have them that were written there.
  if (code >= 0x80 && code < 0xa0) return windowsLetters.decode(Uint8Array.of(code))
  return code === 0xa0 ? ' ' : String.fromCodePoint(code)
}

const windowsLetters = new TextDecoder('windows-1252')

/** In the order of their codes, from 160 on. */
const latinNames =
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro ' +
  'para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil ' +
  'Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave ' +
  'Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml ' +
  'igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute ' +
  'thorn yuml'
const otherNames =
  'amp & lt < gt > quot " apos \' OElig Œ oelig œ Scaron Š scaron š Yuml Ÿ ndash – mdash — lsquo ‘ rsquo ’ sbquo ‚ ' +
  'ldquo “ rdquo ” bdquo „ lsaquo ‹ rsaquo › hellip … bull • euro € trade ™ ' +
  'zwnj \u200c zwj \u200d lrm \u200e rlm \u200f'
const codes = new Map([
  ...latinNames.split(' ').map((name, i) => [name, 0xa0 + i] as const),
  ...otherNames.matchAll(/(\w+) (\S)/g).map(([, name, letter]) => [name!, letter!.charCodeAt(0)] as const),
])
