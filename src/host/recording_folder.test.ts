import { randomBytes } from 'node:crypto'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { RecordingFolder } from './recording_folder.ts'

let folder: string
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'qorvane-folder-'))))
afterAll(() => rm(folder, { recursive: true }))

const channel = randomBytes(3_000_000)

test.each([
  { connections: [[0, 700_001]], caught: [[0, 700_001]] },
  {
    connections: [
      [0, 1_700_001],
      [500_000, 1_200_000],
      [600_000, 3_000_000],
    ],
    caught: [[0, 3_000_000]],
  },
  {
    // The second connection repeats too few bytes to be recognised.
    connections: [
      [0, 1_000_000],
      [999_000, 1_500_000],
      [800_000, 2_000_000],
    ],
    caught: [
      [0, 1_000_000],
      [999_000, 2_000_000],
    ],
  },
  {
    connections: [
      [0, 700_000],
      [900_000, 1_200_000],
    ],
    caught: [
      [0, 700_000],
      [900_000, 1_200_000],
    ],
  },
])('of connections with the bytes $connections a recording gets $caught', async ({ connections, caught }) => {
  const files = new RecordingFolder(folder, { require: () => {} })
  const path = 'recordings/1.ts'
  for (const isReopened of [false, true]) {
    let file = await files.open(path, false)
    for (const [from, to] of connections as [number, number][]) {
      if (isReopened) {
        await file.close()
        file = await files.open(path, true)
      }
      await file.rejoin(channel.subarray(from, from + 4096))
      for (let at = from; at < to; at += 65_000) await file.write(channel.subarray(at, Math.min(at + 65_000, to)))
    }
    await file.close()
    const expected = Buffer.concat(caught.map(([from, to]) => channel.subarray(from, to)))
    expect((await readFile(join(folder, path))).equals(expected)).toBe(true)
  }
})
