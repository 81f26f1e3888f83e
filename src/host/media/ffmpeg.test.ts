import { execFileSync } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { pictureSubtitles } from '../../../tools/provider/assets.ts'
import { convert } from './ffmpeg.ts'

test('a picture for ffmpeg with sound of few bits, of which the first comes late, plays from the first packet', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 3'
  const encoding = '-c:v libx265 -preset ultrafast -x265-params log-level=error -c:a aac -b:a 32k -f mpegts -'
  const stream = execFileSync('ffmpeg', `${source} ${encoding}`.split(' '))
  async function* input() {
    yield stream
  }
  const video = { stream: 'V:0', copies: false }
  const audio = { stream: 'a:0', copies: true }
  const converted = convert({ input: input(), video, audio, subtitle: null }, () => {}, new AbortController().signal)
  const { value } = await converted.next()
  expect(value?.[0]).toBe(0x47)
  await converted.return(undefined)
})

test('subtitles with the size of a disc are seen on a smaller picture, also on one of odd width', async () => {
  const source = '-v error -f lavfi -i testsrc=s=321x180:r=5,eq=brightness=-1 -f sup -i pipe:0 -map 0 -map 1 -t 3'
  const encoding = '-c:v mpeg4 -c:s dvbsub -f mpegts pipe:1'
  const stream = execFileSync('ffmpeg', `${source} ${encoding}`.split(' '), { input: pictureSubtitles() })
  async function* input() {
    yield stream
  }
  const video = { stream: 'V:0', copies: false }
  const subtitle = { stream: 's:0', isText: false, teletextPage: null }
  const conversion = { input: input(), video, audio: null, subtitle }
  const converted = await Array.fromAsync(convert(conversion, () => {}, new AbortController().signal))
  const decoding = '-v error -f mpegts -i pipe:0 -ss 1.6 -frames:v 1 -f rawvideo -pix_fmt gray pipe:1'
  const picture = execFileSync('ffmpeg', decoding.split(' '), { input: Buffer.concat(converted) })
  expect(picture.filter((light) => light > 180).length).toBeGreaterThan(50)
})

test('a machine that is too slow for a picture gets a smaller one, and then also fewer pictures', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=1280x720:r=25 -t 2 -c:v libx264 -preset ultrafast -bf 2'
  const stream = execFileSync('ffmpeg', `${source} -f mpegts -`.split(' '), { maxBuffer: Infinity })
  const shown = async (level: 0 | 1 | 2) => {
    async function* input() {
      yield stream
    }
    const video = { stream: 'V:0', copies: false, relief: { codec: 'video/avc', level } }
    const conversion = { input: input(), video, audio: null, subtitle: null }
    const converted = await Array.fromAsync(convert(conversion, () => {}, new AbortController().signal))
    const options = '-v error -count_packets -show_entries stream=width,nb_read_packets -of csv=p=0 -f mpegts -i pipe:0'
    const probed = execFileSync('ffprobe', options.split(' '), { input: Buffer.concat(converted) }).toString()
    return probed.trim().split(/\s+/)[0]!.split(',').map(Number)
  }
  expect(await shown(0)).toEqual([1280, 50])
  expect(await shown(1)).toEqual([960, 50])
  const [width, pictures] = await shown(2)
  expect(width).toBe(960)
  expect(pictures).toBeLessThan(40)
})

test('pictures that would take gigabytes are refused', async () => {
  const source =
    '-v error -f lavfi -i color=s=8000x6000 -frames:v 1 -c:v libx264 -preset ultrafast -tune zerolatency -f mpegts -'
  const stream = execFileSync('ffmpeg', source.split(' '))
  async function* input() {
    yield stream
  }
  const video = { stream: 'V:0', copies: false }
  const conversion = { input: input(), video, audio: null, subtitle: null }
  const converted = Array.fromAsync(convert(conversion, () => {}, new AbortController().signal))
  await expect(converted).rejects.toThrow('40000000')
})

test('ffmpeg counts as installed though the system ends it at its first start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-killed-'))
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true })
  })
  await writeFile(join(folder, 'ffmpeg'), '#!/bin/sh\nkill -KILL $$\n', { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  vi.resetModules()
  const { isFfmpegInstalled } = await import('./ffmpeg.ts')
  expect(await isFfmpegInstalled()).toBe(true)
})
