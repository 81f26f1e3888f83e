import { open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { packetBytes } from '../../core/network/transport_packets.ts'
import { RecordingTimeline } from './recording_timeline.ts'

/** The clock comes ten times a second. The bytes between are those of a channel in HD. */
const bytesBetweenClocks = 400 * packetBytes

test('clocks that stand far apart, and leap, tell the length of a recording', async () => {
  const recorded = Buffer.alloc(100 * bytesBetweenClocks)
  for (let at = 0; at < recorded.length; at += packetBytes) recorded[at] = 0x47
  for (let i = 0; i < 100; i++) {
    const seconds = (i < 50 ? 5000 : 3) + i / 10
    recorded.set([0x20, 7, 0x10], i * bytesBetweenClocks + 3)
    recorded.writeUInt32BE(seconds * 45_000, i * bytesBetweenClocks + 6)
  }
  const path = join(tmpdir(), `qorvane-timeline-${process.pid}.ts`)
  await writeFile(path, recorded)
  const file = await open(path)
  const timeline = await RecordingTimeline.read(file, recorded.length)
  expect(timeline?.seconds).toBeCloseTo(10, 0)
  await file.close()
  await rm(path)
})
