import { packetBytes } from '../../src/core/network/transport_packets.ts'
import { tablePackets } from '../../src/host/media/programme_tables.ts'
import { TransportStreamReader } from '../../src/host/media/transport_stream.ts'

export interface TeletextLine {
  fromSecond: number
  toSecond: number
  text: string
}

const pid = 0x1f0
const tablePid = 0x1000
const linesPerPacket = 3
/** The last page of a magazine. Its header tells that the page before is complete. */
const fillerPage = 0xff

/**
 * Adds subtitles to a transport stream of ffmpeg's, on page 888 as most broadcasters have them. ffmpeg itself can't
 * write these.
 */
export function withTeletext(stream: Buffer, language: string, lines: readonly TeletextLine[]): Buffer {
  const packets = Array.from({ length: stream.length / packetBytes }, (_, i) =>
    stream.subarray(i * packetBytes, (i + 1) * packetBytes),
  )
  const reader = new TransportStreamReader(null)
  reader.read(stream)
  const { clockPid, number, streams } = reader.programme!
  const start = reader.startSeconds!
  const descriptor = [0x56, 10, ...Buffer.from(language), 0x09, 0, ...Buffer.from(language), 0x10, 0x88]
  const entry = Buffer.from([6, ...u16(0xe000 | pid), 0xf0, descriptor.length, ...descriptor])
  const table = Buffer.concat([
    Buffer.from([...u16(0xe000 | clockPid), 0xf0, 0]),
    ...streams.map(({ entry }) => entry),
    entry,
  ])
  const [programme] = tablePackets(tablePid, 2, number, table)

  const due = lines.flatMap(({ fromSecond, toSecond, text }) => [
    { second: fromSecond, rows: [header(0x88), row(22, `\v\v${text}\n\n`), header(fillerPage)] },
    { second: toSecond, rows: [header(0x88), header(fillerPage)] },
  ])
  let sent = 0
  return Buffer.concat(
    packets.flatMap((packet, i) => {
      const packetPid = packet.readUInt16BE(1) & 0x1fff
      if (packetPid === tablePid) {
        const copy = Buffer.from(programme!)
        copy[3] = packet[3]!
        return [copy]
      }
      const next = due[sent]
      const seconds = (i / packets.length) * reader.seconds
      if (!next || next.second > seconds + 0.5) return [packet]
      return [unit(start + next.second, next.rows, sent++), packet]
    }),
  )
}

/** A transport packet with up to three rows of teletext. */
function unit(seconds: number, rows: readonly number[][], count: number): Buffer {
  const ticks = Math.round(seconds * 90_000)
  const time = [
    0x21 | (Math.floor(ticks / 2 ** 30) << 1),
    ...u16(((ticks >> 14) & 0xfffe) | 1),
    ...u16(((ticks << 1) & 0xfffe) | 1),
  ]
  const head = [0, 0, 1, 0xbd, ...u16(packetBytes - 4 - 6), 0x84, 0x80, 0x24, ...time, ...Array<number>(31).fill(0xff)]
  const units = Array.from({ length: linesPerPacket }, (_, i) => {
    const content = rows[i]
    return content
      ? [3, 0x2c, 0xe0 | (i + 20), 0xe4, ...content.map(reversed)]
      : [0xff, 0x2c, ...Array<number>(44).fill(0xff)]
  })
  return Buffer.from([0x47, 0x40 | (pid >> 8), pid & 0xff, 0x10 | (count & 15), ...head, 0x10, ...units.flat()])
}

/** The header of a page, which erases the page and marks it as one of subtitles. */
const header = (page: number) => [
  ...address(0),
  ...[page & 15, page >> 4, 0, 8, 0, 8, 1, 0].map(protectedBits),
  ...text('', 32),
]

const row = (number: number, shown: string) => [...address(number), ...text(shown, 40)]

/** The address of a row. All rows are in the eighth magazine, which is called 0. */
const address = (row: number) => [protectedBits((row & 1) << 3), protectedBits(row >> 1)]

const text = (shown: string, length: number) =>
  Array.from(shown.padEnd(length), (letter) => {
    const code = letter.charCodeAt(0)
    return isOdd(code) ? code : code | 0x80
  })

/** A byte with four bits of data. Between them stand check bits, by which a receiver notices errors. */
function protectedBits(value: number): number {
  const [a, b, c, d] = [0, 1, 2, 3].map((bit) => (value >> bit) & 1) as [number, number, number, number]
  const checks = [1 ^ a ^ c ^ d, 1 ^ a ^ b ^ d, 1 ^ a ^ b ^ c]
  const bits = [checks[0]!, a, checks[1]!, b, checks[2]!, c, 0, d]
  bits[6] = 1 ^ bits.reduce((sum, bit) => sum ^ bit, 0)
  return bits.reduce((byte, bit, i) => byte | (bit << i), 0)
}

const isOdd = (byte: number) => byte.toString(2).replaceAll('0', '').length % 2 === 1

/** The byte with its bits in reverse order, since teletext sends the lowest bit first. */
const reversed = (byte: number) => Number.parseInt(Array.from(byte.toString(2).padStart(8, '0')).reverse().join(''), 2)

const u16 = (value: number) => [(value >> 8) & 255, value & 255]
