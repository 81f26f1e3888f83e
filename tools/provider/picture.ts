import { crc32, deflateSync } from 'node:zlib'

/** The form of each digit, in three columns and five rows. Each row is one octal figure. */
const digits = ['75557', '26227', '71747', '71717', '55711', '74717', '74757', '71111', '75757', '75717']

/** Whether a number, drawn in cells of four columns a digit, covers this cell. */
export function isInNumber(number: number, column: number, row: number) {
  if (row < 0 || row > 4 || column < 0 || column % 4 === 3) return false
  const digit = String(number)[Math.floor(column / 4)]
  if (digit === undefined) return false
  return ((Number(digits[Number(digit)]![row]) >> (2 - (column % 4))) & 1) === 1
}

export function numberColumns(number: number) {
  return String(number).length * 4 - 1
}

/** A logo or poster: the number of its item in white on a disc, in colours that tell neighbours apart. */
export function picture(number: number, width: number, height: number): Buffer {
  const hue = (number * 137) % 360
  const palette = Buffer.from([...colour(hue, 0.35), ...colour(hue + 40, 0.6), 255, 255, 255])
  const cell = Math.max(1, Math.floor((width * 0.7) / Math.max(7, numberColumns(number))))
  const left = (width - numberColumns(number) * cell) / 2
  const top = (height - 5 * cell) / 2
  const pixels = Buffer.alloc((width + 1) * height)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const isDisc = (x - width / 2) ** 2 + (y - height / 2) ** 2 < (width * 0.45) ** 2
      const isDigit = isInNumber(number, Math.floor((x - left) / cell), Math.floor((y - top) / cell))
      // Each line of the picture starts with a byte for its filter. It stays 0, for none.
      pixels[y * (width + 1) + 1 + x] = isDigit ? 2 : isDisc ? 1 : 0
    }
  }
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 3, 0, 0, 0])
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    pngChunk('IHDR', header),
    pngChunk('PLTE', palette),
    pngChunk('IDAT', deflateSync(pixels, { level: 1 })),
    pngChunk('IEND', Buffer.alloc(0)),
  ])
}

function pngChunk(name: string, data: Buffer) {
  const chunk = Buffer.alloc(data.length + 12)
  chunk.writeUInt32BE(data.length, 0)
  chunk.write(name, 4, 'latin1')
  data.copy(chunk, 8)
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8)
  return chunk
}

function colour(hue: number, lightness: number) {
  return [0, 8, 4].map((shift) => {
    const k = (shift + hue / 30) % 12
    return Math.round(255 * (lightness - 0.3 * Math.max(-1, Math.min(k - 3, 9 - k, 1))))
  })
}
