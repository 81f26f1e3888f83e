/*
 * Turns known texts into bytes of many encodings and expects `ArrivingText` to give the same texts
 * back, however the bytes are cut into chunks. `TextEncoder` writes only UTF-8, so the helpers
 * build their tables by running `TextDecoder` backwards. `read` then plays the part of a download:
 * it hands over the chunks in order and adds what `readEnd` still returns.
 */
import { expect, test } from 'vitest'
import { ArrivingText, textPieceBytes } from './arriving_text.ts'

/** Encodes a text in an encoding that has one byte for each letter. */
function encoded(text: string, encoding: string): Uint8Array {
  // Each byte decodes to one letter, so a letter's index is its byte: "Ф" stands at 212 in
  // windows-1251. A letter that the encoding lacks gives -1, which is stored as 255, so samples
  // must keep to letters it has.
  const letters = new TextDecoder(encoding).decode(Uint8Array.from({ length: 256 }, (_, byte) => byte))
  return Uint8Array.from(text, (letter) => letters.indexOf(letter))
}

/** Encodes a text in GBK, where each Chinese letter has two bytes. */
function inGbk(text: string): Uint8Array {
  const decoder = new TextDecoder('gbk')
  // Covers the first bytes 0x81 to 0xfe with every second byte: `i` = 0x100 gives 0x82, 0x00.
  // Pairs that form no letter only add keys that nobody looks up.
  const bytes = Array.from({ length: 0x7e00 }, (_, i) => [0x81 + (i >> 8), i & 0xff])
  const letters = new Map(bytes.map((pair) => [decoder.decode(Uint8Array.from(pair)), pair]))
  return Uint8Array.from([...text].flatMap((letter) => (letter < '\x80' ? letter.charCodeAt(0) : letters.get(letter)!)))
}
/**
 * Writes low bytes first and adds no mark. `swap16` changes the buffer in place, so each case
 * encodes its own.
 */
const inUtf16 = (text: string) => Buffer.from(text, 'utf16le')

function read(bytes: Uint8Array, chunkLength: number, contentType?: string): string {
  const text = new ArrivingText(contentType)
  let whole = ''
  for (let at = 0; at < bytes.length; at += chunkLength) {
    // Spreading the result runs it to its end before the next chunk is handed over.
    whole += [...text.read(bytes.subarray(at, at + chunkLength))].join('')
  }
  return whole + text.readEnd()
}

const french = '#EXTINF:-1,Télé Océan\nhttp://host/1\n#EXTINF:-1,Ça ira, là où ÉTÉ\n'
const russian = '#EXTINF:-1 group-title="ФИЛЬМЫ",Россия 1\nhttp://host/1\n#EXTINF:-1,Первый канал, ТНТ\n'
const arabic = '#EXTINF:-1 group-title="أفلام",قناة الجزيرة\nhttp://host/1\n#EXTINF:-1,الأخبار العربية\n'
const chinese = '#EXTM3U\n#EXTINF:-1,湖南卫视\nhttp://host/1\n#EXTINF:-1,CCTV-1 综合\n'
const greek = '#EXTINF:-1,Ελλάδα\n'
/** "한국1" in GB18030. The first two letters have four bytes each, and every second byte is a digit of ASCII. */
const korean = [0x83, 0x36, 0x84, 0x33, 0x82, 0x37, 0xf4, 0x30, 0x31]

// A row holds the name, the bytes, the expected text and sometimes a content type. Two of the
// content types contradict the bytes, and there the bytes must win.
test.each<[string, Uint8Array, string, string?]>([
  ['UTF-8', new TextEncoder().encode(french + russian + arabic), french + russian + arabic],
  ['UTF-8 that is called something else', new TextEncoder().encode(french), french, 'text/plain; charset=ISO-8859-1'],
  ['Western letters', encoded(french, 'windows-1252'), french],
  ['Western letters that are called UTF-8', encoded(french, 'windows-1252'), french, 'text/plain; charset=utf-8'],
  ['Cyrillic letters', encoded(russian, 'windows-1251'), russian],
  ['Arabic letters', encoded(arabic, 'windows-1256'), arabic],
  ['Chinese letters', inGbk(chinese), chinese],
  ['a single Russian word that could be Chinese', encoded('ФИЛЬМЫ', 'windows-1251'), 'ФИЛЬМЫ'],
  ['a single Arabic word that could be Chinese', encoded('الأردن', 'windows-1256'), 'الأردن'],
  ['UTF-16', inUtf16(`\ufeff${chinese}`), chinese],
  ['UTF-16, high bytes first', inUtf16(`\ufeff${chinese}`).swap16(), chinese],
  ['UTF-16 without a mark', inUtf16(chinese), chinese],
  ['UTF-16 without a mark, high bytes first', inUtf16(chinese).swap16(), chinese],
  ['letters that the server names', encoded(greek, 'windows-1253'), greek, 'text/plain; charset="windows-1253"'],
  ['letters with digits among their bytes', Uint8Array.from(korean), '한국1', 'text/plain; charset=gb18030'],
  [
    'letters that the text names',
    encoded(`#EXTM3U charset=koi8-r\n${russian}`, 'koi8-r'),
    `#EXTM3U charset=koi8-r\n${russian}`,
  ],
])('%s', (_, bytes, text, contentType) => {
  // Chunks of one byte cut every letter that has several.
  for (const chunkLength of [1, 50, bytes.length]) expect(read(bytes, chunkLength, contentType)).toBe(text)
})

test('Western letters behind some in UTF-8 are no Chinese ones', () => {
  const bytes = Buffer.concat([Buffer.from('Météo, Comédie, Chérie, Téva, São\n'), encoded(french, 'windows-1252')])
  // Only the second part is compared; how the first line comes out is left open.
  expect(read(bytes, bytes.length)).toContain(french)
})

test('a letter that was cut leaves those around it whole', () => {
  const bytes = Buffer.from(arabic)
  const at = bytes.indexOf('قناة')
  // Leaves out the first of the two bytes of "ق". The second one, now alone, must become a single
  // replacement mark.
  const cut = Buffer.concat([bytes.subarray(0, at), bytes.subarray(at + 1)])
  expect(read(cut, cut.length)).toBe(arabic.replace('قناة', '\ufffdناة'))
})

test('letters that stand where a long text is read in pieces', () => {
  for (const text of [russian, arabic]) {
    for (let place = -3; place <= 3; place++) {
      // Moves the text byte by byte across the offset `textPieceBytes`. In the Russian one the
      // comma has index 31, so "Ы" starts at `textPieceBytes + place`, and a `place` of -1 puts
      // its two bytes on either side.
      const long = ' '.repeat(textPieceBytes + place - text.indexOf(',') - 3) + text
      expect(read(Buffer.from(long), long.length * 2)).toBe(long)
    }
  }
  for (const letter of ['é', '中', '😀']) {
    // These letters have two, three and four bytes in UTF-8. Chunks of 50,001 bytes cut the first
    // and the last kind, while 16,667 of the three-byte letters fit exactly.
    const long = letter.repeat(textPieceBytes)
    // Compared here, since a failure would print both texts.
    expect([letter, read(Buffer.from(long), 50_001) === long]).toEqual([letter, true])
  }
})
