import { execFileSync } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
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
    expect(pixelCount(picture.subarray(0, 8), type), file).toBe(0)
  }
  await rm(folder, { recursive: true })
})
