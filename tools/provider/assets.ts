import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { isInNumber, numberColumns } from './picture.ts'
import { withTeletext } from './teletext.ts'

/**
 * A live asset is played in a loop, so its length must hold whole pictures (40 ms) and whole frames of AAC (1024
 * samples), AC-3 (1536) and MP2 (1152): any multiple of 1.92 s does. A key frame comes that often.
 */
export const keyFrameSeconds = 1.92
const loopSeconds = 8 * keyFrameSeconds
const filmSeconds = 60
const folder = join(tmpdir(), 'qorvane-provider')

const keyFrames = '-g 48 -keyint_min 48 -sc_threshold 0'
const h264 = `-c:v libx264 -preset ultrafast -bf 2 ${keyFrames} ${bitRate(800)}`
const hevcKeyFrames = '-x265-params log-level=error:keyint=48:min-keyint=48:scenecut=0:open-gop=0'
const aac = '-c:a aac -b:a 96k'

interface Recipe {
  label: string
  format: 'mpegts' | 'mp4' | 'matroska'
  size?: string
  /** Pitches in hertz, one for each sound track. Multiples of 25 fit the loop without a break. */
  tones?: number[]
  /** ffmpeg's options for the subtitles, which are the inputs after the picture and the tones. */
  subtitles?: string[]
  /** The language of teletext subtitles, where the asset has some. */
  teletext?: string
  encoding: string
}

const recipes = {
  h264: { label: 'H.264 and AAC', format: 'mpegts', encoding: `${h264} ${aac}` },
  ac3: { label: 'H.264 and AC-3', format: 'mpegts', tones: [500], encoding: `${h264} -c:a ac3 -b:a 128k` },
  hevc: {
    label: 'HEVC and AAC',
    format: 'mpegts',
    tones: [550],
    encoding: `-c:v libx265 -preset ultrafast ${hevcKeyFrames} ${bitRate(600)} ${aac}`,
  },
  tracks: {
    label: 'Two sound tracks and subtitles',
    format: 'mpegts',
    tones: [400, 800],
    teletext: 'ger',
    subtitles: ['-fix_sub_duration', '-f', 'sup', '-i', inline(pictureSubtitles())],
    encoding: `${h264} ${aac} -c:s dvbsub ${languages('a', 'fre', 'eng')} ${languages('s', 'fre')}`,
  },
  mpeg2: {
    label: 'MPEG-2 and MP2',
    format: 'mpegts',
    size: '720x576',
    tones: [600],
    encoding: `-c:v mpeg2video -aspect 16:9 ${keyFrames} ${bitRate(1500)} -c:a mp2 -b:a 128k`,
  },
  mp4: { label: 'Film, mp4', format: 'mp4', encoding: `${h264} ${aac} -movflags +faststart` },
  // The bit rate makes the file large: a small one would be sent whole before a player looks for the index.
  lateIndex: { label: 'Film, mp4, index at its end', format: 'mp4', encoding: `${h264} ${bitRate(6000)} ${aac}` },
  mkv: {
    label: 'Film, mkv',
    format: 'matroska',
    tones: [400, 800],
    subtitles: ['Sous-titre n° ', 'الترجمة '].flatMap((text) => ['-f', 'srt', '-i', inline(textSubtitles(text))]),
    encoding: `${h264} ${aac} -c:s srt ${languages('a', 'fre', 'eng')} ${languages('s', 'fre', 'ara')}`,
  },
} satisfies Record<string, Recipe>

export type AssetName = keyof typeof recipes

/** Test pictures and films, made by ffmpeg when they are first asked for and kept on disk. */
export class Assets {
  readonly #made = new Map<AssetName, Promise<string>>()
  readonly #closing = new AbortController()

  /** The path of the finished file. */
  get(name: AssetName): Promise<string> {
    const made = this.#made.get(name) ?? this.#make(name)
    this.#made.set(name, made)
    return made
  }

  close() {
    this.#closing.abort()
  }

  async #make(name: AssetName) {
    const recipe: Recipe = recipes[name]
    const hash = createHash('sha256').update(JSON.stringify([...ffmpegArguments(recipe, true), recipe.teletext]))
    const path = join(folder, `${name}-${hash.digest('hex').slice(0, 8)}`)
    if (existsSync(path)) return path
    await mkdir(folder, { recursive: true })
    // Other test runs may make the same file. Each one writes a file of its own, and the last one to finish stays.
    const unfinished = `${path}.${process.pid}.part`
    const run = (withLabel: boolean) =>
      promisify(execFile)('ffmpeg', [...ffmpegArguments(recipe, withLabel), unfinished], {
        signal: this.#closing.signal,
      })
    try {
      // The label needs a font and a filter that some builds of ffmpeg lack.
      await run(true).catch(() => run(false))
      if (recipe.teletext) {
        const stream = withTeletext(await readFile(unfinished), recipe.teletext, teletextLines())
        await writeFile(unfinished, stream)
      }
      await rename(unfinished, path)
    } catch (error) {
      await rm(unfinished, { force: true })
      throw error
    }
    return path
  }
}

function ffmpegArguments(recipe: Recipe, withLabel: boolean) {
  const { label, format, size = '1280x720', tones = [450], subtitles = [], encoding } = recipe
  const seconds = format === 'mpegts' ? loopSeconds : filmSeconds
  const text = `,drawtext=text='${label}  %{pts\\:hms}':fontsize=h/15:x=h/15:y=h/8:box=1:boxborderw=12`
  // The encoders put a frame of lead-in before the sound. So the sound is 23 ms shorter, or a loop would end on a frame
  // too many.
  const sound = `r=48000:d=${(seconds - 0.023).toFixed(3)}`
  const inputs = [`testsrc2=size=${size}:rate=25${withLabel ? text : ''}`, ...tones.map((hz) => `sine=${hz}:${sound}`)]
  const inputCount = inputs.length + subtitles.filter((word) => word === '-i').length
  return [
    ...'-v error -y'.split(' '),
    ...inputs.flatMap((input) => ['-f', 'lavfi', '-i', input]),
    ...subtitles,
    ...Array.from({ length: inputCount }, (_, input) => ['-map', String(input)]).flat(),
    ...`${encoding} -pix_fmt yuv420p -ac 2 -t ${seconds} -f ${format}`.split(' '),
  ]
}

function bitRate(kilobits: number) {
  return `-b:v ${kilobits}k -maxrate ${kilobits * 1.5}k -bufsize ${kilobits}k`
}

function languages(kind: 'a' | 's', ...codes: string[]) {
  return codes.map((code, track) => `-metadata:s:${kind}:${track} language=${code}`).join(' ')
}

function inline(data: string | Buffer) {
  return `data:application/octet-stream;base64,${Buffer.from(data).toString('base64')}`
}

function textSubtitles(text: string) {
  return Array.from({ length: filmSeconds / 3 }, (_, index) => {
    const [from, to] = [index * 3, index * 3 + 2].map((second) => `00:00:${String(second).padStart(2, '0')},000`)
    return `${index + 1}\n${from} --> ${to}\n${text}${index + 1}\n`
  }).join('\n')
}

/** The lines of the teletext subtitles, each shown for a second and a half. */
const teletextLines = () =>
  Array.from({ length: (loopSeconds - 2) / 2 }, (_, i) => ({
    fromSecond: i * 2 + 1,
    toSecond: i * 2 + 2.5,
    text: `Untertitel ${i * 2 + 1}`,
  }))

/**
 * Subtitles as pictures, as broadcasts have them. ffmpeg can't make pictures from text, so these are written in the
 * form of Blu-ray discs, for ffmpeg to convert. Each shows the second at which it appears.
 */
export function pictureSubtitles() {
  const frames = [subtitleFrame(0)]
  for (let second = 1; second < loopSeconds - 2; second += 2) {
    frames.push(subtitleFrame(second, second), subtitleFrame(second + 1.5))
  }
  return Buffer.concat(frames)
}

/** A picture that shows the number, or clears the screen if there is none. */
function subtitleFrame(second: number, number?: number) {
  const screen = [...u16(1280), ...u16(720), 0x10, ...u16(0), 0x80, 0, 0]
  if (number === undefined)
    return Buffer.concat([supSegment(second, 0x16, [...screen, 0]), supSegment(second, 0x80, [])])
  // Each colour has its place in the palette, its brightness, two colour differences and its opacity.
  const dark = [1, 16, 128, 128, 160]
  const light = [2, 235, 128, 128, 255]
  const cell = 12
  const [width, height] = [(numberColumns(number) + 2) * cell, 7 * cell]
  const place = [...u16((1280 - width) / 2), ...u16(600)]
  const size = [...u16(width), ...u16(height)]
  const lines = Array.from({ length: height }, (_, y) => {
    const runs = Array.from({ length: width / cell }, (_, column) => {
      const isLit = isInNumber(number, column - 1, Math.floor(y / cell) - 1)
      return [0, 0xc0, cell, isLit ? 2 : 1]
    })
    return [...runs.flat(), 0, 0]
  }).flat()
  return Buffer.concat([
    supSegment(second, 0x16, [...screen, 1, ...u16(0), 0, 0, ...place]),
    supSegment(second, 0x17, [1, 0, ...place, ...size]),
    supSegment(second, 0x14, [0, 0, ...dark, ...light]),
    supSegment(second, 0x15, [...u16(0), 0, 0xc0, 0, ...u16(lines.length + 4), ...size, ...lines]),
    supSegment(second, 0x80, []),
  ])
}

function supSegment(second: number, type: number, data: number[]) {
  return Buffer.from([
    0x50,
    0x47,
    ...u16((second * 90_000) >> 16),
    ...u16(second * 90_000),
    0,
    0,
    0,
    0,
    type,
    ...u16(data.length),
    ...data,
  ])
}

function u16(value: number) {
  return [(value >> 8) & 255, value & 255]
}
