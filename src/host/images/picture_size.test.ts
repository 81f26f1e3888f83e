/*
 * Checks `pixelCount` in two ways: against real files that ffmpeg draws, and against headers built
 * by hand whose size stands in an unusual place. The first way needs ffmpeg on the path, with
 * encoders for the listed formats, and writes to a temporary folder. The second stays in memory.
 */
import { execFileSync } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { picture } from '../../../tools/provider/picture.ts'
import { pixelCount } from './picture_size.ts'

test('the size of each sort of picture', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-pictures-'))
  for (const [type, file, ...options] of [
    ['image/png', 'a.png'],
    ['image/jpeg', 'a.jpg'],
    ['image/gif', 'a.gif'],
    ['image/bmp', 'a.bmp'],
    ['image/avif', 'a.avif'],
    ['image/webp', 'lossy.webp'],
    ['image/webp', 'lossless.webp', '-lossless', '1'],
    ['image/webp', 'extended.webp', '-c:v', 'libwebp_anim', '-pix_fmt', 'yuva420p'],
  ] as const) {
    const path = join(folder, file)
    const source = '-v error -f lavfi -i color=size=302x202:duration=0.04 -frames:v 1'.split(' ')
    execFileSync('ffmpeg', [...source, ...options, path])
    const picture = await readFile(path)
    expect(pixelCount(picture, type), file).toBe(302 * 202)
    // Eight bytes end before the size in each of these formats, so the reader throws and the count
    // becomes `Infinity`.
    expect(pixelCount(picture.subarray(0, 8), type), file).toBe(Infinity)
  }
  await rm(folder, { recursive: true })
})

test('a size counts as the browser finds it, wherever it stands', () => {
  const side = 12_000
  // Writes little-endian numbers: 12,000 is 2ee0 in hex and comes out as e0 2e.
  const numbers = (bytes: number, ...values: number[]) =>
    Buffer.concat(values.map((value) => Buffer.from(value.toString(16).padStart(2 * bytes, '0'), 'hex').reverse()))
  const frame = Buffer.from('ffc00011082ee02ee003', 'hex')
  const jpeg = (...before: string[]) => Buffer.concat([Buffer.from(`ffd8${before.join('')}`, 'hex'), frame])
  // Keeps the signature and the start of the first chunk, 16 bytes. Reversing both numbers
  // together makes them big-endian, and their order doesn't matter since they are equal.
  const png = (size: number) => Buffer.concat([picture(7, 32, 32).subarray(0, 16), numbers(4, size, size).reverse()])
  const bitmap = Buffer.concat([numbers(4, 40, side, side), Buffer.alloc(28)])
  const icon = (first: Buffer, second: Buffer) => {
    // The file's header has 6 bytes and each of the two entries 16, so the first picture begins at
    // 38.
    const entry = (at: number) => Buffer.concat([Buffer.alloc(12), numbers(4, at)])
    return Buffer.concat([numbers(2, 0, 1, 2), entry(38), entry(38 + first.length), first, second])
  }
  // The header declares 1 × 1 and a table of two colours, so the blocks begin at byte 19.
  const gif = (...before: string[]) =>
    Buffer.concat([
      Buffer.from(`47494638396101000100800000000000ffffff${before.join('')}2c`, 'hex'),
      numbers(2, 0, 0, side, side),
    ])
  for (const [what, type, bytes] of [
    ['a plain JPEG', 'image/jpeg', jpeg('ffe000041234')],
    ['fill bytes', 'image/jpeg', jpeg('ffe000041234', 'ffff')],
    ['bytes that belong to nothing', 'image/jpeg', jpeg('ffe000041234', '00ff0012', 'ff01')],
    ['a second picture', 'image/x-icon', icon(png(16), png(side))],
    ['a second picture that is a bitmap', 'image/x-icon', icon(png(16), bitmap)],
    ['a picture larger than the whole', 'image/gif', gif()],
    ['a comment before it', 'image/gif', gif('21fe0261620163', '00')],
  ] as const) {
    expect(pixelCount(bytes, type), what).toBe(side * side)
  }
})
