import { bytesToFindPackets, findPackets, packetBytes, syncByte } from '../../core/network/transport_packets.ts'
import { isInterlacedH264 } from './interlaced_picture.ts'
import { StreamClock } from './stream_clock.ts'
import { Packets, WholeUnits } from './whole_units.ts'

/** A track of an MPEG transport stream. */
export interface ElementaryStream {
  readonly pid: number
  readonly kind: 'video' | 'audio' | 'subtitle'
  readonly mime: string
  readonly language: string | null
  /** The page of teletext that has the subtitles, if the table names it. */
  readonly page?: string
  /** The track's entry in the table, as it was sent. */
  readonly entry: Buffer
  /** Undefined for an H.264 track until its first complete picture has come. */
  readonly isInterlaced?: boolean
}

export interface Programme {
  readonly number: number
  readonly clockPid: number
  readonly streams: readonly ElementaryStream[]
}

/**
 * After this many pictures and pieces of sound, which take more than a second, a programme is chosen that isn't the
 * first in the list. If anything of the first one were sent, it would have come by then.
 */
const mostUnitsInVain = 50

/**
 * The second at which each stream begins, in place of the broadcaster's time. The broadcaster's begins anew every 26.5
 * hours, and ffmpeg takes its last minute for times below zero, whose pictures it leaves out when it encodes. Ten
 * seconds leave room for what is sent late.
 */
const usualStartSeconds = 10

/** Mends a transport stream for players: passes on whole packets, whole pictures and sound, and continuous times. */
export class TransportStreamReader {
  /** The programme that plays, or null until its tables have come. */
  programme: Programme | null = null
  /** The first time stamp of the picture, or of the sound if there is no picture: players count from it. */
  startSeconds: number | null = null
  readonly #units = new Map<number, WholeUnits>()
  readonly #sections = new Map<number, Buffer>()
  readonly #passed = new Packets()
  #rest = Buffer.alloc(0)
  /** The bytes from one packet to the next, or 0 while no packet is found. */
  #distance = packetBytes
  /** How many bytes are still to come before the next packet begins. */
  #ahead = 0
  /** All listed programmes, by the PID of their table. */
  #listed = new Map<number, { programme: Programme | null; units: number }>()
  /** The PID of the table of the programme that plays, or -1. */
  #tablePid = -1
  readonly #clock: StreamClock

  /** `startSeconds` is null for segments, whose own times tell how they belong together. */
  constructor(startSeconds: number | null = usualStartSeconds) {
    this.#clock = new StreamClock(startSeconds)
  }

  /** Takes a piece of the stream, and returns the packets that are complete by now. */
  read(chunk: Uint8Array): Buffer {
    const bytes = Buffer.concat([this.#rest, chunk])
    let at = this.#ahead
    while (at + packetBytes <= bytes.length) {
      if (this.#distance > 0 && bytes[at] === syncByte) {
        this.#readPacket(bytes, at)
        at += this.#distance
        continue
      }
      const next = findPackets(bytes, at)
      if (next) ({ at, distance: this.#distance } = next)
      else {
        this.#distance = 0
        at = Math.max(at, bytes.length - bytesToFindPackets)
        break
      }
    }
    this.#ahead = Math.max(0, at - bytes.length)
    this.#rest = bytes.subarray(at)
    return this.#passed.take()
  }

  /** Ends the stream, and returns packets that were still waiting for more. */
  end(): Buffer {
    for (const units of this.#units.values()) units.end(this.#passed)
    return this.#passed.take()
  }

  /** How many seconds of the stream have come. */
  get seconds(): number {
    return this.#clock.seconds
  }

  /** Whether anything of a track has come. Tables also name tracks that nobody sends. */
  hasSent({ pid }: ElementaryStream): boolean {
    return (this.#units.get(pid)?.contentBytes ?? 0) > 0
  }

  /** A track's bits per second, or null while that can't be told. */
  bitrateOf(pid: number): number | null {
    const bytes = this.#units.get(pid)?.contentBytes
    return !bytes || this.seconds < 1 ? null : Math.round((bytes * 8) / this.seconds)
  }

  #readPacket(bytes: Buffer, at: number) {
    const flags = bytes[at + 3]!
    const pid = bytes.readUInt16BE(at + 1) & 0x1fff
    const fieldBytes = (flags & 0x20) !== 0 ? 1 + bytes[at + 4]! : 0
    const content = at + 4 + fieldBytes
    const end = at + packetBytes
    // The packet was damaged on its way, and is as good as lost.
    if ((bytes[at + 1]! & 0x80) !== 0 || content > end) return
    if (fieldBytes > 7 && (bytes[at + 5]! & 0x10) !== 0 && pid === this.programme?.clockPid) {
      this.#clock.evenReference(bytes.subarray(at + 4, content))
    }
    if ((flags & 0x10) === 0) return this.#passed.add(bytes, at, end)
    const starts = (bytes[at + 1]! & 0x40) !== 0
    const isTable = pid === 0 || this.#listed.has(pid)
    if (isTable) this.#readSection(pid, bytes.subarray(content, end), starts)
    else if (this.#tablePid < 0 && starts) this.#findProgramme(pid)
    const units = isTable ? undefined : this.#units.get(pid)
    if (!units) return this.#passed.add(bytes, at, end)
    if (starts) this.#readUnit(pid, bytes.subarray(content, end))
    units.take(bytes, at, content, this.#passed)
  }

  #readSection(pid: number, payload: Buffer, starts: boolean) {
    const begun = starts ? payload.subarray(1 + payload[0]!) : this.#sections.get(pid)
    if (!begun || begun.length < 3) return
    const section = starts ? begun : Buffer.concat([begun, payload])
    const length = 3 + (section.readUInt16BE(1) & 0xfff)
    this.#sections.set(pid, section)
    if (section.length < length) return
    this.#sections.delete(pid)
    if (checksum(section.subarray(0, length)) !== 0) return
    const body = section.subarray(8, length - 4)
    if (pid === 0) {
      const entries = Array.from({ length: body.length >> 2 }, (_, i) => body.subarray(i * 4, i * 4 + 4))
      const pids = entries
        .filter((entry) => entry.readUInt16BE(0) !== 0) // number 0 is the network's own table
        .map((entry) => entry.readUInt16BE(2) & 0x1fff)
      this.#listed = new Map(pids.map((pid) => [pid, this.#listed.get(pid) ?? { programme: null, units: 0 }]))
      if (!this.#listed.has(this.#tablePid)) this.#tablePid = pids.length === 1 ? pids[0]! : -1
    } else if (section[0] === 2 && body.length >= 4) {
      const programme = programmeOf(section.readUInt16BE(3), Buffer.from(body))
      this.#listed.get(pid)!.programme = programme
      if (pid === this.#tablePid) this.#take(programme)
    }
  }

  /** Finds the first listed programme that is really sent. `pid` is a track that has just sent something. */
  #findProgramme(pid: number) {
    for (const [place, [tablePid, listed]] of [...this.#listed].entries()) {
      if (!listed.programme?.streams.some((stream) => stream.pid === pid)) continue
      listed.units++
      if (place > 0 && listed.units < mostUnitsInVain) continue
      this.#tablePid = tablePid
      this.#take(listed.programme)
      return
    }
  }

  #take(programme: Programme) {
    // Keeps the object as long as nothing has changed: callers compare it to notice a change.
    if (this.programme && sameStreams(this.programme, programme)) return
    const { streams } = programme
    this.programme = programme
    for (const { pid, mime } of streams) {
      // Leaves out the old codec's last picture, which would be passed on as one of the new codec.
      if (this.#units.get(pid)?.mime !== mime) this.#units.set(pid, new WholeUnits(mime))
    }
  }

  #readUnit(pid: number, unit: Buffer) {
    const { streams } = this.programme!
    const stream = streams.find((stream) => stream.pid === pid)
    if (!stream) return
    const seconds = this.#clock.evenUnit(pid, unit, stream.kind)
    const counted = streams.some(({ kind }) => kind === 'video') ? 'video' : 'audio'
    if (stream.kind === counted) this.startSeconds ??= seconds
    const isInterlaced = hasUnknownPictures(stream) ? isInterlacedH264(unit) : null
    if (isInterlaced === null) return
    const known = streams.map((other) => (other === stream ? { ...stream, isInterlaced } : other))
    this.programme = { ...this.programme!, streams: known }
  }
}

/** Whether a picture has come with which a decoder can begin. True for radio, too. */
export const hasPicture = (reader: TransportStreamReader) =>
  reader.programme?.streams.every(
    (stream) => stream.kind !== 'video' || (reader.hasSent(stream) && !hasUnknownPictures(stream)),
  ) ?? false

export const hasUnknownPictures = ({ mime, isInterlaced }: ElementaryStream) =>
  mime === 'video/avc' && isInterlaced === undefined

/** Passes on only the chosen tracks. `tables` has to come before them, and names no others. */
export class StreamFilter {
  readonly tables: Buffer
  readonly #pids: ReadonlySet<number>

  constructor({ number, clockPid }: Programme, streams: readonly ElementaryStream[]) {
    this.#pids = new Set([clockPid, ...streams.map(({ pid }) => pid)])
    let tablePid = 0x1000
    while (this.#pids.has(tablePid)) tablePid++
    const u16 = (value: number) => [value >> 8, value & 0xff]
    this.tables = Buffer.concat([
      ...tablePackets(0, 0, 1, Buffer.from([...u16(number), ...u16(0xe000 | tablePid)])),
      ...tablePackets(
        tablePid,
        2,
        number,
        Buffer.concat([Buffer.from([...u16(0xe000 | clockPid), 0xf0, 0]), ...streams.map(({ entry }) => entry)]),
      ),
    ])
  }

  pass(packets: Buffer): Buffer {
    const passed = Buffer.allocUnsafe(packets.length)
    let length = 0
    for (let at = 0; at < packets.length; at += packetBytes) {
      if (this.#pids.has(packets.readUInt16BE(at + 1) & 0x1fff)) {
        length += packets.copy(passed, length, at, at + packetBytes)
      }
    }
    return passed.subarray(0, length)
  }
}

const sameStreams = (a: Programme, b: Programme) =>
  a.number === b.number &&
  a.clockPid === b.clockPid &&
  a.streams.length === b.streams.length &&
  a.streams.every(({ entry }, i) => entry.equals(b.streams[i]!.entry))

const streamTypes: Readonly<Record<number, readonly [kind: ElementaryStream['kind'], mime: string]>> = {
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
const privateTypes: Readonly<Record<number, readonly [kind: ElementaryStream['kind'], mime: string]>> = {
  0x56: ['subtitle', 'text/teletext'],
  0x59: ['subtitle', 'application/dvbsubs'],
  0x6a: ['audio', 'audio/ac3'],
  0x7a: ['audio', 'audio/eac3'],
  0x7b: ['audio', 'audio/vnd.dts'],
  0x7c: ['audio', 'audio/mp4a-latm'],
}
const registeredTypes: Readonly<Record<string, readonly [kind: ElementaryStream['kind'], mime: string]>> = {
  'AC-3': ['audio', 'audio/ac3'],
  EAC3: ['audio', 'audio/eac3'],
  Opus: ['audio', 'audio/opus'],
  HEVC: ['video', 'video/hevc'],
  AV01: ['video', 'video/av01'],
  DTS1: ['audio', 'audio/vnd.dts'],
  DTS2: ['audio', 'audio/vnd.dts'],
  DTS3: ['audio', 'audio/vnd.dts'],
}

function programmeOf(number: number, table: Buffer): Programme {
  const streams: ElementaryStream[] = []
  for (let at = 4 + (table.readUInt16BE(2) & 0xfff); at + 5 <= table.length;) {
    const end = at + 5 + (table.readUInt16BE(at + 3) & 0xfff)
    const stream = elementaryStream(table.subarray(at, end))
    if (stream) streams.push(stream)
    at = end
  }
  return { number, clockPid: table.readUInt16BE(0) & 0x1fff, streams }
}

function elementaryStream(entry: Buffer): ElementaryStream | null {
  const type = entry[0]!
  let found = streamTypes[type]
  let language: string | null = null
  let page: string | undefined
  for (let at = 5; at + 2 <= entry.length;) {
    const tag = entry[at]!
    const content = entry.subarray(at + 2, at + 2 + entry[at + 1]!)
    if (type === 0x06) found ??= tag === 0x05 ? registeredTypes[content.toString('latin1', 0, 4)] : privateTypes[tag]
    const subtitles = tag === 0x56 ? subtitlePage(content) : null
    if (subtitles) page = `${subtitles[3]! & 7 || 8}${subtitles.toString('hex', 4)}`
    const named = subtitles ?? ([0x0a, 0x56, 0x59].includes(tag) ? content : null)
    language ??= named?.toString('latin1', 0, 3).trim() || null
    at += 2 + content.length
  }
  if (!found) return null
  const [kind, mime] = found
  return { pid: entry.readUInt16BE(1) & 0x1fff, kind, mime, language, ...(page && { page }), entry }
}

/**
 * A table's entry for the teletext page with subtitles, if possible the one without descriptions of noises. Entries for
 * other pages may come before it.
 */
function subtitlePage(pages: Buffer): Buffer | null {
  const all = Array.from({ length: Math.floor(pages.length / 5) }, (_, i) => pages.subarray(i * 5, i * 5 + 5))
  return [2, 5].flatMap((type) => all.filter((page) => page[3]! >> 3 === type))[0] ?? null
}

/** Packs a table into transport packets. */
export function tablePackets(pid: number, tableId: number, id: number, body: Buffer): Buffer[] {
  const length = body.length + 9
  const head = [tableId, 0xb0 | (length >> 8), length & 0xff, id >> 8, id & 0xff, 0xc1, 0, 0]
  const section = Buffer.concat([Buffer.from(head), body, Buffer.alloc(4)])
  section.writeUInt32BE(checksum(section.subarray(0, -4)), section.length - 4)
  const content = Buffer.concat([Buffer.of(0), section])
  const packets: Buffer[] = []
  for (let at = 0; at < content.length; at += packetBytes - 4) {
    const packet = Buffer.alloc(packetBytes, 0xff)
    packet.set([0x47, (at === 0 ? 0x40 : 0) | (pid >> 8), pid & 0xff, 0x10 | packets.length])
    content.copy(packet, 4, at, at + packetBytes - 4)
    packets.push(packet)
  }
  return packets
}

function checksum(bytes: Buffer): number {
  let sum = 0xffffffff
  for (const byte of bytes) {
    sum ^= byte << 24
    for (let bit = 0; bit < 8; bit++) sum = (sum << 1) ^ (sum < 0 ? 0x04c11db7 : 0)
  }
  return sum >>> 0
}
