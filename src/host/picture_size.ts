/**
 * How many pixels the browser would have to make of a picture, as its file declares it; 0 where that can't be told. Some
 * kilobytes can unfold to gigabytes.
 */
export function pixelCount(bytes: Buffer, type: string): number {
  try {
    const [width, height] = readers[type]?.(bytes) ?? [0, 0]
    return width * height
  } catch {
    // The file ends before its own size is told.
    return 0
  }
}

type Size = readonly [width: number, height: number]

const readers: Record<string, (bytes: Buffer) => Size> = {
  'image/png': (bytes) => readPngHeader(bytes, 12),
  // Its larger pictures are PNGs.
  'image/x-icon': (bytes) => (bytes.includes('IHDR') ? readPngHeader(bytes, bytes.indexOf('IHDR')) : [256, 256]),
  'image/gif': (bytes) => [bytes.readUInt16LE(6), bytes.readUInt16LE(8)],
  'image/bmp': (bytes) => [Math.abs(bytes.readInt32LE(18)), Math.abs(bytes.readInt32LE(22))],
  'image/jpeg': readJpeg,
  'image/webp': readWebp,
  'image/avif': readAvif,
}

function readPngHeader(bytes: Buffer, at: number): Size {
  return [bytes.readUInt32BE(at + 4), bytes.readUInt32BE(at + 8)]
}

/** The size stands in the segment that begins the frame. */
function readJpeg(bytes: Buffer): Size {
  let at = 2
  while (!isFrameStart(bytes.readUInt8(at + 1))) at += 2 + bytes.readUInt16BE(at + 2)
  return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
}

const isFrameStart = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

function readWebp(bytes: Buffer): Size {
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
    case 'VP8L': {
      const both = bytes.readUInt32LE(21)
      return [(both & 0x3fff) + 1, ((both >>> 14) & 0x3fff) + 1]
    }
    default:
      return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]
  }
}

/** Tiles and thumbnails have sizes of their own: the largest is that of the whole. */
function readAvif(bytes: Buffer): Size {
  let largest: Size = [0, 0]
  for (let at = bytes.indexOf('ispe'); at >= 0; at = bytes.indexOf('ispe', at + 4)) {
    const size: Size = [bytes.readUInt32BE(at + 8), bytes.readUInt32BE(at + 12)]
    if (size[0] * size[1] > largest[0] * largest[1]) largest = size
  }
  return largest
}
