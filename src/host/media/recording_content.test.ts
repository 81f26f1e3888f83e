import { execFileSync } from 'node:child_process'
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MediaEvent } from '../../platform/contracts.ts'
import { RecordingContent } from './recording_content.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'qorvane-recording-'))
})
afterAll(() => rm(folder, { recursive: true }))

/** Records pieces of a channel into one file. `clock` is the time of the channel's clock at a piece's beginning. */
async function record(...pieces: { seconds: number; clock: number }[]) {
  const path = join(folder, '1.ts')
  const piece = join(folder, 'piece.ts')
  await writeFile(path, '')
  for (const { seconds, clock } of pieces) {
    const source = `-v error -y -f lavfi -i testsrc2=s=320x180:r=25 -f lavfi -i sine -t ${seconds}`
    const form = `-c:v libx264 -preset ultrafast -g 50 -c:a aac -output_ts_offset ${clock} -f mpegts`
    execFileSync('ffmpeg', [...`${source} ${form}`.split(' '), piece])
    await writeFile(path, await readFile(piece), { flag: 'a' })
  }
  const events: MediaEvent[] = []
  const context = {
    request: { id: '', address: '', headers: {}, decodes: [], bufferSeconds: 4 },
    client: () => Promise.reject(new Error('not needed')),
    ownAddress: 'http://127.0.0.1:1/',
    signal: new AbortController().signal,
    tell: (event: MediaEvent) => void events.push(event),
    announce: () => {},
  }
  const recording = (await RecordingContent.open(context, path, (await stat(path)).size))!
  await recording.examine()
  const play = async (atSeconds: number) => {
    let seconds = 0
    const choice = { audio: null, subtitle: null, atSeconds }
    for await (const part of recording.stream(choice, context.signal)) ({ seconds } = part)
    const start = events.findLast((event) => event.type === 'start')!.seconds
    return { start, end: start + seconds, isOver: await recording.isOver() }
  }
  return { length: recording.present({ audio: null, subtitle: null, atSeconds: 0 }).durationSeconds, play }
}

for (const { name, pieces } of [
  { name: 'in one piece', pieces: [{ seconds: 60, clock: 0 }] },
  {
    name: 'that misses a minute',
    pieces: [
      { seconds: 20, clock: 100 },
      { seconds: 40, clock: 180 },
    ],
  },
  {
    name: 'whose clock goes back',
    pieces: [
      { seconds: 35, clock: 9000 },
      { seconds: 25, clock: 3 },
    ],
  },
]) {
  test(`a recording ${name} has its true length, and plays from any place to its end`, async () => {
    const { length, play } = await record(...pieces)
    expect(Math.abs(length - 60)).toBeLessThan(1.5)
    const whole = await play(0)
    expect(whole).toMatchObject({ start: 0, isOver: true })
    expect(Math.abs(whole.end - 60)).toBeLessThan(1.5)
    const rest = await play(50)
    // The stream begins some seconds early, with a key frame.
    expect(rest.start).toBeGreaterThan(35)
    expect(rest.start).toBeLessThan(48)
    // What comes before the key frame isn't counted.
    expect(Math.abs(rest.end - 60)).toBeLessThan(3)
  })
}
