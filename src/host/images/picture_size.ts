/**
 * How many pixels a picture declares in its file, or `Infinity` where that can't be read. A file of some kilobytes can
 * unfold to gigabytes in the browser.
 */
export function pixelCount(bytes: Buffer, type: string): number {
  try {
    const [width, height] = readers[type]!(bytes)
    return width * height
  } catch {
    // The file ends before it has told its size, or holds something else in that place.
    return Infinity
  }
}

type Size = readonly [width: number, height: number]

const readers: Record<string, (bytes: Buffer) => Size> = {
  'image/png': (bytes) => readPngHeader(bytes, 0),
  'image/x-icon': readIcon,
  'image/gif': readGif,
  'image/bmp': (bytes) => readBitmapHeader(bytes, 14),
  'image/jpeg': readJpeg,
  'image/webp': readWebp,
  'image/avif': readAvif,
}

function readPngHeader(bytes: Buffer, at: number): Size {
  return [bytes.readUInt32BE(at + 16), bytes.readUInt32BE(at + 20)]
}

/** Reads the size from a bitmap's header. The oldest form of the header has shorter numbers. */
function readBitmapHeader(bytes: Buffer, at: number): Size {
  if (bytes.readUInt32LE(at) === 12) return [bytes.readUInt16LE(at + 4), bytes.readUInt16LE(at + 6)]
  return [Math.abs(bytes.readInt32LE(at + 4)), Math.abs(bytes.readInt32LE(at + 8))]
}

/** Reads the size of the largest picture in an icon file. The browser may choose any of them, so the largest counts. */
function readIcon(bytes: Buffer): Size {
  const places = Array.from({ length: bytes.readUInt16LE(4) }, (_, i) => bytes.readUInt32LE(6 + 16 * i + 12))
  return largestOf(places.map((at) => (bytes[at] === 0x89 ? readPngHeader : readBitmapHeader)(bytes, at)))
}

/** Reads the size of an animation. Its first picture may reach beyond the declared size, which then grows. */
function readGif(bytes: Buffer): Size {
  const flags = bytes.readUInt8(10)
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  while (bytes.readUInt8(at) === 0x21) {
    at += 2
    for (let length = -1; length !== 0; at += 1 + length) length = bytes.readUInt8(at)
  }
  if (bytes.readUInt8(at) !== 0x2c) throw new Error('no picture')
  const end = (offset: number) => bytes.readUInt16LE(at + offset) + bytes.readUInt16LE(at + offset + 4)
  return [Math.max(bytes.readUInt16LE(6), end(1)), Math.max(bytes.readUInt16LE(8), end(3))]
}

/** Reads the size from the segment that begins the frame. Browsers skip whatever stands between two segments. */
function readJpeg(bytes: Buffer): Size {
  for (let at = 2; ;) {
    while (bytes.readUInt8(at) !== 0xff || [0, 0xff].includes(bytes.readUInt8(at + 1))) at++
    const marker = bytes.readUInt8(at + 1)
    if (isFrameStart(marker)) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
    at += 2 + (hasNoLength(marker) ? 0 : bytes.readUInt16BE(at + 2))
  }
}

const hasNoLength = (marker: number) => marker === 1 || (marker >= 0xd0 && marker <= 0xd7)
const isFrameStart = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

function readWebp(bytes: Buffer): Size {
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
    case 'VP8L': {
      const both = bytes.readUInt32LE(21)
      return [(both & 0x3fff) + 1, ((both >>> 14) & 0x3fff) + 1]
    }
    case 'VP8 ':
      return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]
    default:
      throw new Error('no picture')
  }
}

/** Reads the largest size in the file, which is that of the whole picture. Tiles and thumbnails have smaller ones. */
function readAvif(bytes: Buffer): Size {
  const sizes: Size[] = []
  for (let at = bytes.indexOf('ispe'); at >= 0; at = bytes.indexOf('ispe', at + 4)) {
    sizes.push([bytes.readUInt32BE(at + 8), bytes.readUInt32BE(at + 12)])
  }
  return largestOf(sizes)
}

/** The size with the most pixels. Throws when there is none. */
const largestOf = (sizes: readonly Size[]): Size =>
  sizes.reduce((one, other) => (other[0] * other[1] > one[0] * one[1] ? other : one))
