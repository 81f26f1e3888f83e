import { pixelCount } from './picture_size.ts'

/**
 * Pictures with more pixels are refused. A film's largest backdrop has somewhat fewer, and a list of logos with twenty
 * times as many stops the page for a minute.
 */
const maxPixels = 9_000_000

/**
 * Tells a picture's type by its first bytes, since what providers declare is often wrong. Null for anything else, SVG
 * included, which can hold scripts.
 */
export function imageType(bytes: Buffer): string | null {
  const start = bytes.toString('hex', 0, 12)
  return signatures.find(([signature]) => signature.test(start))?.[1] ?? null
}

export function isTooLarge(bytes: Buffer): boolean {
  const type = imageType(bytes)
  return type !== null && pixelCount(bytes, type) > maxPixels
}

/**
 * Whether a picture has arrived to its end. The browser would show the upper part of one that was cut off, and call it
 * loaded.
 */
export function isWhole(bytes: Buffer): boolean {
  switch (imageType(bytes)) {
    case 'image/png':
      return bytes.includes('IEND')
    case 'image/jpeg':
      return bytes.includes('ffd9', 'hex')
    case 'image/webp':
      return bytes.length >= bytes.readUInt32LE(4) + 8
    default:
      return true
  }
}

const signatures: [RegExp, string][] = [
  [/^89504e470d0a1a0a/, 'image/png'],
  [/^ffd8ff/, 'image/jpeg'],
  [/^474946383[79]61/, 'image/gif'],
  [/^52494646.{8}57454250/, 'image/webp'],
  // The brands avif, avis and mif1.
  [/^.{8}66747970(?:61766966|61766973|6d696631)/, 'image/avif'],
  [/^424d/, 'image/bmp'],
  // An icon of fewer than 256 pictures. A segment of a film in MP4 may begin with the same four bytes.
  [/^00000100..00/, 'image/x-icon'],
]
