import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { packetBytes } from '../../core/network/transport_packets.ts'
import { TransportStreamReader } from './transport_stream.ts'

/** A clip of two seconds, each of which begins with a key frame: I P B B P B B … */
const clip = execFileSync(
  'ffmpeg',
  [
    ...'-v error -f lavfi -i testsrc2=s=640x360:r=25 -f lavfi -i sine -t 2 -c:v libx264 -preset ultrafast -bf 2 -g 25'.split(
      ' ',
    ),
    ...'-b_strategy 0 -x264-params b-pyramid=none -b:v 3M -c:a aac -f mpegts -'.split(' '),
  ],
  { maxBuffer: Infinity },
)

const isPicture = (packet: Buffer) => (packet.readUInt16BE(1) & 0x1fff) === 0x100

/** The packets of each picture, as they come. */
const pictures: Buffer[][] = []
const packets = Array.from({ length: clip.length / packetBytes }, (_, i) => {
  const packet = clip.subarray(i * packetBytes, (i + 1) * packetBytes)
  if (isPicture(packet) && (packet[1]! & 0x40) !== 0) pictures.push([])
  if (isPicture(packet)) pictures.at(-1)!.push(packet)
  return packet
})

function passed(received: readonly Buffer[]): Buffer {
  const reader = new TransportStreamReader()
  return Buffer.concat([reader.read(Buffer.concat(received)), reader.end()])
}

test.each([
  ['nothing', [], 50],
  ['the middle of a picture that no other needs', [pictures[3]!.slice(4, 5)], 49],
  ['the end of one that others need', [pictures[4]!.slice(-1)], 4 + 25],
  ['the beginning of one', [pictures[10]!.slice(0, 1)], 10 + 25],
  ['all of one', [pictures[10]!], 10 + 25],
  [
    'something again and again',
    [pictures[10]!.slice(2, 3), pictures[27]!.slice(1, 2), pictures[29]!.slice(0, 1)],
    10 + 3,
  ],
])('where %s is lost, only whole pictures come', (_, lost, count) => {
  const isLost = new Set(lost.flat())
  const input = passed(packets.filter((packet) => !isLost.has(packet)))
  // ffmpeg is told to give up at the first fault, as a browser does.
  const decode = '-v error -err_detect explode -xerror -f mpegts -i - -map v -f framecrc -'.split(' ')
  const frames = execFileSync('ffmpeg', decode, { input }).toString()
  expect(frames.match(/^0,/gm)).toHaveLength(count)
})

test('where the beginning of a piece of sound is lost, nothing of it comes', () => {
  const isSound = (packet: Buffer) => (packet.readUInt16BE(1) & 0x1fff) === 0x101
  const sound = packets.filter(isSound)
  const starts = sound.flatMap((packet, i) => ((packet[1]! & 0x40) !== 0 ? i : []))
  const input = passed(packets.filter((packet) => packet !== sound[starts[1]!]))
  const come = Array.from({ length: input.length / packetBytes }, (_, i) => input.subarray(i * packetBytes)).filter(
    isSound,
  )
  expect(come).toHaveLength(sound.length - (starts[2]! - starts[1]!))
})

test('after a change of codec under the same number, a loss costs no more than before', () => {
  const isLost = new Set(pictures[3]!.slice(4, 5))
  const encoding = '-v error -f lavfi -i testsrc2=s=320x180:r=25 -t 0.2 -c:v mpeg2video -f mpegts -'
  const before = execFileSync('ffmpeg', encoding.split(' '))
  const after = packets.filter((packet) => !isLost.has(packet))
  const reader = new TransportStreamReader()
  reader.read(before)
  const rest = Buffer.concat([reader.read(Buffer.concat(after)), reader.end()])
  expect(rest.length).toBeGreaterThan(0.9 * clip.length)
})

test('all pictures come of a stream that counts each anew, or not at all', () => {
  for (const next of [(count: number, packet: Buffer) => ((packet[1]! & 0x40) !== 0 ? 0 : count + 1), () => 0]) {
    let count = 0
    const received = packets.map((packet) => {
      if (!isPicture(packet)) return packet
      count = next(count, packet)
      const copy = Buffer.from(packet)
      copy[3] = (copy[3]! & 0xf0) | (count & 15)
      return copy
    })
    expect(passed(received)).toHaveLength(clip.length)
  }
})
