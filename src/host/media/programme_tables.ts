import { packetBytes, syncByte } from '../../core/network/transport_packets.ts'

/** A track of an MPEG transport stream. */
export interface ElementaryStream {
  readonly pid: number
  readonly kind: 'video' | 'audio' | 'subtitle'
  readonly mime: string
  readonly language: string | null
  /** The page of teletext that has the subtitles, if the table names it. */
  readonly page?: string
  /** The track's entry in its programme's table, as it was sent. */
  readonly entry: Buffer
  /** Undefined for an H.264 track until its first key frame has come. */
  readonly isInterlaced?: boolean
}

export interface Programme {
  readonly number: number
  /** The PID of the packets that carry the encoder's clock. Mostly these are the picture's packets. */
  readonly clockPid: number
  readonly streams: readonly ElementaryStream[]
}

/** The PID of the list of programmes (PAT). The list names the PIDs of the programmes' own tables (PMT). */
const listPid = 0
/** The first byte of each kind of table (table_id). */
const tableIds = { list: 0, programme: 2 }
const headBytes = 8
const checksumBytes = 4

/**
 * After this many pictures and pieces of sound, which take more than a second, a programme is chosen that isn't the
 * first in the list. If anything of the first one were sent, it would have come by then.
 */
const mostUnitsInVain = 50

/** Reads a stream's tables, and chooses the programme that plays. */
export class ProgrammeTables {
  /** The beginnings of tables that are longer than a packet, by PID. */
  readonly #begun = new Map<number, Buffer>()
  /** All listed programmes, by the PID of their table. `units`: how many have come while none was chosen. */
  #listed = new Map<number, { programme: Programme | null; units: number }>()
  /** The PID of the table of the programme that plays, or -1. */
  #tablePid = -1

  /** Whether packets with this PID hold a table. */
  has(pid: number): boolean {
    return pid === listPid || this.#listed.has(pid)
  }

  /** Takes the content of a table's packet. Returns the programme that plays when all of its table has come. */
  read(pid: number, content: Buffer, starts: boolean): Programme | null {
    const table = this.#complete(pid, content, starts)
    if (!table) return null
    if (pid === listPid) {
      const pids = tablePidsIn(table)
      this.#listed = new Map(pids.map((pid) => [pid, this.#listed.get(pid) ?? { programme: null, units: 0 }]))
      if (!this.#listed.has(this.#tablePid)) this.#tablePid = pids.length === 1 ? pids[0]! : -1
      return null
    }
    const programme = programmeIn(table)
    if (programme) this.#listed.get(pid)!.programme = programme
    return pid === this.#tablePid ? programme : null
  }

  /** Chooses the first listed programme that is really sent. `pid` is a track of which something has just come. */
  choose(pid: number): Programme | null {
    if (this.#tablePid >= 0) return null
    for (const [place, [tablePid, listed]] of [...this.#listed].entries()) {
      if (!listed.programme?.streams.some((stream) => stream.pid === pid)) continue
      listed.units++
      if (place > 0 && listed.units < mostUnitsInVain) continue
      this.#tablePid = tablePid
      return listed.programme
    }
    return null
  }

  /** Returns the table that ends with this packet, or null if there is none or it is damaged. */
  #complete(pid: number, content: Buffer, starts: boolean): Buffer | null {
    // The first byte (pointer_field) tells how much comes before the table.
    const begun = starts ? content.subarray(1 + content[0]!) : this.#begun.get(pid)
    if (!begun || begun.length < 3) return null
    const table = starts ? begun : Buffer.concat([begun, content])
    const length = 3 + (table.readUInt16BE(1) & 0xfff) // section_length
    this.#begun.set(pid, table)
    if (table.length < length) return null
    this.#begun.delete(pid)
    return checksum(table.subarray(0, length)) === 0 ? table.subarray(0, length) : null
  }
}

/** Writes a list with this programme alone, and the programme's table with only these tracks. */
export function tablesOf({ number, clockPid }: Programme, streams: readonly ElementaryStream[]): Buffer {
  let tablePid = 0x1000
  while (tablePid === clockPid || streams.some(({ pid }) => pid === tablePid)) tablePid++
  const u16 = (value: number) => [value >> 8, value & 0xff]
  // 0xe000 and 0xf0 are reserved bits, which must be set.
  const list = Buffer.from([...u16(number), ...u16(0xe000 | tablePid)])
  const programme = Buffer.concat([
    Buffer.from([...u16(0xe000 | clockPid), 0xf0, 0]),
    ...streams.map(({ entry }) => entry),
  ])
  return Buffer.concat([
    ...tablePackets(listPid, tableIds.list, 1, list),
    ...tablePackets(tablePid, tableIds.programme, number, programme),
  ])
}

/** Packs a table into transport packets. */
export function tablePackets(pid: number, tableId: number, id: number, body: Buffer): Buffer[] {
  const length = headBytes + body.length + checksumBytes - 3 // section_length counts only what comes after it
  // After the id come the version (0xc1: the first, and valid now) and the numbers of this and the last part.
  const head = [tableId, 0xb0 | (length >> 8), length & 0xff, id >> 8, id & 0xff, 0xc1, 0, 0]
  const section = Buffer.concat([Buffer.from(head), body, Buffer.alloc(checksumBytes)])
  section.writeUInt32BE(checksum(section.subarray(0, -checksumBytes)), section.length - checksumBytes)
  const content = Buffer.concat([Buffer.of(0), section])
  const packets: Buffer[] = []
  for (let at = 0; at < content.length; at += packetBytes - 4) {
    const packet = Buffer.alloc(packetBytes, 0xff)
    packet.set([syncByte, (at === 0 ? 0x40 : 0) | (pid >> 8), pid & 0xff, 0x10 | packets.length])
    content.copy(packet, 4, at, at + packetBytes - 4)
    packets.push(packet)
  }
  return packets
}

/** The PIDs of the programmes' tables, in the order of the list. */
function tablePidsIn(list: Buffer): number[] {
  const pids: number[] = []
  for (let at = headBytes; at + 4 <= list.length - checksumBytes; at += 4) {
    // Number 0 is the network's own table.
    if (list.readUInt16BE(at) !== 0) pids.push(list.readUInt16BE(at + 2) & 0x1fff)
  }
  return pids
}

/** Reads a programme's table, or returns null if it is a table of another kind. */
function programmeIn(table: Buffer): Programme | null {
  if (table[0] !== tableIds.programme || table.length < headBytes + 4 + checksumBytes) return null
  // Copied, since the tracks' entries are kept for longer than the packets.
  const body = Buffer.from(table.subarray(headBytes, -checksumBytes))
  const streams: ElementaryStream[] = []
  // Before the tracks come descriptors of the whole programme (program_info_length).
  for (let at = 4 + (body.readUInt16BE(2) & 0xfff); at + 5 <= body.length;) {
    const end = at + 5 + (body.readUInt16BE(at + 3) & 0xfff) // ES_info_length
    const stream = streamIn(body.subarray(at, end))
    if (stream) streams.push(stream)
    at = end
  }
  return { number: table.readUInt16BE(3), clockPid: body.readUInt16BE(0) & 0x1fff, streams }
}

/** Reads a track's entry: its type and PID, and then descriptors, such as one with the language. */
function streamIn(entry: Buffer): ElementaryStream | null {
  const type = entry[0]!
  let found = streamTypes[type]
  let language: string | null = null
  let page: string | undefined
  for (let at = 5; at + 2 <= entry.length;) {
    const tag = entry[at]!
    const content = entry.subarray(at + 2, at + 2 + entry[at + 1]!)
    if (type === privateData) {
      found ??= tag === descriptors.registration ? registeredTypes[content.toString('latin1', 0, 4)] : privateTypes[tag]
    }
    const subtitles = tag === descriptors.teletext ? subtitlePage(content) : null
    // The page's magazine, where 0 stands for 8, and its number in there.
    if (subtitles) page = `${subtitles[3]! & 7 || 8}${subtitles.toString('hex', 4)}`
    const hasLanguage = tag === descriptors.language || tag === descriptors.teletext || tag === descriptors.subtitling
    if (hasLanguage) language ??= (subtitles ?? content).toString('latin1', 0, 3).trim() || null
    at += 2 + content.length
  }
  if (!found) return null
  const [kind, mime] = found
  return { pid: entry.readUInt16BE(1) & 0x1fff, kind, mime, language, ...(page && { page }), entry }
}

/**
 * The part of a teletext descriptor for the page with subtitles, if possible the one without descriptions of noises.
 * Parts for other pages may come before it.
 */
function subtitlePage(pages: Buffer): Buffer | null {
  const all = Array.from({ length: Math.floor(pages.length / 5) }, (_, i) => pages.subarray(i * 5, i * 5 + 5))
  return [2, 5].flatMap((type) => all.filter((page) => page[3]! >> 3 === type))[0] ?? null // teletext_type
}

const privateData = 0x06
/** The kinds of descriptors (descriptor_tag). Those from 0x40 on are defined by DVB (EN 300 468). */
const descriptors = { registration: 0x05, language: 0x0a, teletext: 0x56, subtitling: 0x59 }

type KindAndMime = readonly [kind: ElementaryStream['kind'], mime: string]

/** The kinds of tracks, by the type in their entry (stream_type). `coded_picture.ts` knows the key frames of some. */
const streamTypes: Readonly<Record<number, KindAndMime>> = {
  0x01: ['video', 'video/mpeg2'],
  0x02: ['video', 'video/mpeg2'],
  0x03: ['audio', 'audio/mp2'],
  0x04: ['audio', 'audio/mp2'],
  0x0f: ['audio', 'audio/mp4a-latm'],
  0x10: ['video', 'video/mp4v-es'],
  0x11: ['audio', 'audio/latm'],
  0x1b: ['video', 'video/avc'],
  0x24: ['video', 'video/hevc'],
  0x42: ['video', 'video/cavs'],
  0x81: ['audio', 'audio/ac3'],
  0x82: ['audio', 'audio/vnd.dts'],
  0x83: ['audio', 'audio/true-hd'],
  0x84: ['audio', 'audio/eac3'],
  0x85: ['audio', 'audio/vnd.dts.hd'],
  0x86: ['audio', 'audio/vnd.dts.hd'],
  0x87: ['audio', 'audio/eac3'],
  0xd2: ['video', 'video/avs2'],
  0xd4: ['video', 'video/avs3'],
  0xea: ['video', 'video/vc1'],
}

/** The kinds of tracks whose type is only "private", by the descriptor that tells what they are. */
const privateTypes: Readonly<Record<number, KindAndMime>> = {
  [descriptors.teletext]: ['subtitle', 'text/teletext'],
  [descriptors.subtitling]: ['subtitle', 'application/dvbsubs'],
  0x6a: ['audio', 'audio/ac3'],
  0x7a: ['audio', 'audio/eac3'],
  0x7b: ['audio', 'audio/vnd.dts'],
  0x7c: ['audio', 'audio/mp4a-latm'],
}
const registeredTypes: Readonly<Record<string, KindAndMime>> = {
  'AC-3': ['audio', 'audio/ac3'],
  EAC3: ['audio', 'audio/eac3'],
  Opus: ['audio', 'audio/opus'],
  HEVC: ['video', 'video/hevc'],
  AV01: ['video', 'video/av01'],
  DTS1: ['audio', 'audio/vnd.dts'],
  DTS2: ['audio', 'audio/vnd.dts'],
  DTS3: ['audio', 'audio/vnd.dts'],
}

function checksum(bytes: Buffer): number {
  let sum = 0xffffffff
  for (const byte of bytes) {
    sum ^= byte << 24
    for (let bit = 0; bit < 8; bit++) sum = (sum << 1) ^ (sum < 0 ? 0x04c11db7 : 0)
  }
  return sum >>> 0
}
