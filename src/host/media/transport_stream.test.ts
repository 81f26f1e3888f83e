import { describe, expect, test } from 'vitest'
import { tablePackets, type ElementaryStream } from './programme_tables.ts'
import { StreamFilter, TransportStreamReader } from './transport_stream.ts'

/** A track as the table lists it: type, PID, and a language among the descriptors. */
function stream(type: number, pid: number, kind: ElementaryStream['kind'], mime: string, language: string) {
  const descriptors = Buffer.from([0x0a, 4, ...Buffer.from(language), 0])
  const head = [type, 0xe0 | (pid >> 8), pid & 0xff, 0xf0, descriptors.length]
  return { pid, kind, mime, language, entry: Buffer.concat([Buffer.from(head), descriptors]) }
}

test('tables are read across packets, out of pieces, and from the middle of a packet on', () => {
  const streams = [
    stream(0x1b, 0x100, 'video', 'video/avc', 'und'),
    ...Array.from({ length: 20 }, (_, i) => stream(0x81, 0x200 + i, 'audio', 'audio/ac3', 'fra')),
  ]
  const { tables } = new StreamFilter({ number: 7, clockPid: 0x100, streams }, streams)
  expect(tables.length).toBeGreaterThan(2 * 188)
  const received = Buffer.concat([Buffer.from([1, 0x47, 2, 3]), tables])
  const reader = new TransportStreamReader()
  const packets: Buffer[] = []
  for (let at = 0; at < received.length; at += 50) packets.push(reader.read(received.subarray(at, at + 50)))
  expect(reader.programme).toEqual({ number: 7, clockPid: 0x100, streams })
  expect(Buffer.concat(packets)).toEqual(tables)
})

test('a table that arrives damaged changes nothing', () => {
  const streams = [stream(0x0f, 0x100, 'audio', 'audio/mp4a-latm', 'eng')]
  const { tables } = new StreamFilter({ number: 7, clockPid: 0x100, streams }, streams)
  const reader = new TransportStreamReader()
  reader.read(tables)
  const { programme } = reader
  for (const at of [5, 14, 188 + 5, 188 + 20]) {
    const damaged = Buffer.from(tables)
    damaged[at]! ^= 1
    reader.read(damaged)
  }
  expect(reader.programme).toBe(programme)
})

test('the last picture of one codec does not come as the first of the next', () => {
  const tablesOf = (type: number, mime: string) => {
    const streams = [stream(type, 0x100, 'video', mime, 'und')]
    return new StreamFilter({ number: 7, clockPid: 0x100, streams }, streams).tables
  }
  const picture = Buffer.concat([Buffer.of(0x47, 0x41, 0, 0x10, 0, 0, 1, 0xe0, 0, 0), Buffer.alloc(178)])
  const reader = new TransportStreamReader()
  reader.read(Buffer.concat([tablesOf(2, 'video/mpeg2'), picture]))
  const next = tablesOf(0x1b, 'video/avc')
  expect(reader.read(next)).toEqual(next)
})

test('the tables of chosen streams come beside the streams, whatever their PIDs', () => {
  const streams = [
    stream(0x1b, 0x1000, 'video', 'video/avc', 'und'),
    stream(0x0f, 0x1001, 'audio', 'audio/mp4a-latm', 'eng'),
  ]
  const { tables } = new StreamFilter({ number: 7, clockPid: 0x1000, streams }, streams)
  const pids = [0, 1].map((packet) => tables.readUInt16BE(packet * 188 + 1) & 0x1fff)
  expect(pids).toEqual([0, 0x1002])
  const reader = new TransportStreamReader()
  reader.read(tables)
  expect(reader.programme?.streams).toEqual(streams)
})

test('a picture that no browser plays is a track too: left out, its channel would stay black without a word', () => {
  const streams = [
    stream(0x42, 0x100, 'video', 'video/cavs', 'und'),
    stream(0xd2, 0x101, 'video', 'video/avs2', 'und'),
    stream(0xd4, 0x102, 'video', 'video/avs3', 'und'),
    stream(0xea, 0x103, 'video', 'video/vc1', 'und'),
  ]
  const reader = new TransportStreamReader()
  reader.read(new StreamFilter({ number: 7, clockPid: 0x100, streams }, streams).tables)
  expect(reader.programme?.streams).toEqual(streams)
})

test('teletext has the language and the number of its page with subtitles, not of the news before it', () => {
  const pages = [...Buffer.from('deu'), 0x09, 0, ...Buffer.from('fra'), 0x28, 0x89, ...Buffer.from('fra'), 0x17, 0x77]
  const entry = Buffer.from([6, 0xe1, 0, 0xf0, 17, 0x56, 15, ...pages])
  const teletext = { pid: 0x100, kind: 'subtitle' as const, mime: 'text/teletext', language: 'fra', page: '777', entry }
  const reader = new TransportStreamReader()
  reader.read(new StreamFilter({ number: 7, clockPid: 0x100, streams: [teletext] }, [teletext]).tables)
  expect(reader.programme?.streams).toEqual([teletext])
})

describe('of several listed programmes', () => {
  const packet = (pid: number, content: readonly number[]) =>
    Buffer.concat([Buffer.from([0x47, 0x40 | (pid >> 8), pid & 0xff, 0x10, ...content]), Buffer.alloc(188)], 188)
  /** Lists the programmes 1 and 2, whose tables have the PIDs 10 and 20. */
  const list = tablePackets(0, 0, 1, Buffer.from([0, 1, 0xe0, 10, 0, 2, 0xe0, 20]))
  const tables = [1, 2].map((number) => {
    const streams = [stream(0x0f, number, 'audio', 'audio/mp4a-latm', 'eng')]
    const table = new StreamFilter({ number, clockPid: number, streams }, streams).tables.subarray(188)
    table.writeUInt16BE(0x4000 | (number * 10), 1)
    return table
  })
  const sound = (number: number) => packet(number, [0, 0, 1, 0xc0])

  for (const { when, sent, chosen } of [
    { when: 'the first plays', sent: [2, 2, 1], chosen: 1 },
    { when: 'those that are gone are passed over', sent: Array.from({ length: 50 }, () => 2), chosen: 2 },
  ]) {
    test(`${when}`, () => {
      const reader = new TransportStreamReader()
      reader.read(Buffer.concat([...list, ...tables, ...sent.map(sound)]))
      expect(reader.programme?.number).toBe(chosen)
    })
  }
})
