import { readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { packetBytes } from '../../src/core/network/transport_packets.ts'
import { keyFrameSeconds } from './assets.ts'

const videoPid = 0x100

/**
 * One MPEG-TS file as an endless stream. Each round continues the clocks and packet counters of the one before, as a
 * broadcast does, so a player can't notice the join. Any second of the stream can be read at any time: all clients,
 * and the HLS segments, are cut from the same stream.
 */
export class LoopedStream {
  readonly #file: Buffer
  readonly #packets: number
  /** The packets at which a player can start, one for each `keyFrameSeconds`, and the end. */
  readonly #starts: number[] = []
  readonly #countedPackets = new Map<number, number>()

  static async open(path: string) {
    return new LoopedStream(await readFile(path))
  }

  constructor(file: Buffer) {
    this.#file = file
    this.#packets = file.length / packetBytes
    let programTable = 0
    for (let index = 0; index < this.#packets; index++) {
      const packet = file.subarray(index * packetBytes)
      const pid = pidOf(packet)
      if (pid === 0) programTable = index
      if (pid === videoPid && startsUnit(packet) && isRandomAccess(packet)) this.#starts.push(programTable)
      if (hasPayload(packet)) this.#countedPackets.set(pid, (this.#countedPackets.get(pid) ?? 0) + 1)
    }
    this.#starts.push(this.#packets)
  }

  /** The packets between two times. They hold whole pictures if both times are multiples of `keyFrameSeconds`. */
  read(fromSecond: number, toSecond: number): Buffer {
    const first = this.#packetAt(fromSecond)
    const end = this.#packetAt(toSecond)
    const bytes = Buffer.alloc((end - first) * packetBytes)
    for (let index = first; index < end; index++) {
      const packet = bytes.subarray((index - first) * packetBytes, (index - first + 1) * packetBytes)
      const inFile = index % this.#packets
      this.#file.copy(packet, 0, inFile * packetBytes, (inFile + 1) * packetBytes)
      this.#advance(packet, Math.floor(index / this.#packets))
    }
    return bytes
  }

  /** Sends what lies between `from` and now at once, then goes on at the speed of the clock. */
  async *play(from: number, now: () => number, signal: AbortSignal, to = Infinity): AsyncGenerator<Buffer> {
    let sent = Math.floor(from / keyFrameSeconds) * keyFrameSeconds
    while (sent < to) {
      // Never more than a few seconds in one piece: a client that paused gets the rest as fast as it reads.
      const live = now()
      const next = Math.min(live, sent + keyFrameSeconds, to)
      yield this.read(sent, next)
      sent = next
      if (sent === live) await wait(100, undefined, { signal })
    }
  }

  #packetAt(second: number) {
    const rounds = this.#starts.length - 1
    // Adds a little, since rounding may leave the time of a key frame just below it.
    const position = second / keyFrameSeconds + 1e-6
    const index = Math.floor(position) % rounds
    const start = this.#starts[index]!
    const part = Math.floor((this.#starts[index + 1]! - start) * (position % 1))
    return Math.floor(position / rounds) * this.#packets + start + part
  }

  #advance(packet: Buffer, round: number) {
    const counter = packet[3]! + round * (this.#countedPackets.get(pidOf(packet)) ?? 0)
    packet[3] = (packet[3]! & 0xf0) | (counter & 0x0f)
    const ticks = round * (this.#starts.length - 1) * keyFrameSeconds * 90_000
    if (hasClock(packet)) {
      const clock = wrapped(packet.readUInt32BE(6) * 2 + (packet[10]! >> 7) + ticks)
      packet.writeUInt32BE(Math.floor(clock / 2), 6)
      packet[10] = (packet[10]! & 0x7f) | ((clock % 2) << 7)
    }
    const unit = payloadStart(packet)
    if (!startsUnit(packet) || packet.readUIntBE(unit, 3) !== 1) return
    const flags = packet[unit + 7]!
    if (flags & 0x80) advanceTimestamp(packet, unit + 9, ticks)
    if (flags & 0x40) advanceTimestamp(packet, unit + 14, ticks)
  }
}

function pidOf(packet: Buffer) {
  return packet.readUInt16BE(1) & 0x1fff
}

function startsUnit(packet: Buffer) {
  return (packet[1]! & 0x40) !== 0 && hasPayload(packet)
}

function hasPayload(packet: Buffer) {
  return (packet[3]! & 0x10) !== 0
}

function adaptationBytes(packet: Buffer) {
  return (packet[3]! & 0x20) !== 0 ? packet[4]! : 0
}

function isRandomAccess(packet: Buffer) {
  return adaptationBytes(packet) > 0 && (packet[5]! & 0x40) !== 0
}

function hasClock(packet: Buffer) {
  return adaptationBytes(packet) > 0 && (packet[5]! & 0x10) !== 0
}

function payloadStart(packet: Buffer) {
  return (packet[3]! & 0x20) !== 0 ? 5 + packet[4]! : 4
}

/** Adds to a time stamp, whose 33 bits are spread over five bytes with marker bits between them. */
function advanceTimestamp(packet: Buffer, at: number, ticks: number) {
  const old =
    ((packet[at]! >> 1) & 7) * 2 ** 30 +
    (packet.readUInt16BE(at + 1) >> 1) * 2 ** 15 +
    (packet.readUInt16BE(at + 3) >> 1)
  const time = wrapped(old + ticks)
  packet[at] = (packet[at]! & 0xf1) | (Math.floor(time / 2 ** 30) << 1)
  packet.writeUInt16BE(((Math.floor(time / 2 ** 15) & 0x7fff) << 1) | 1, at + 1)
  packet.writeUInt16BE(((time & 0x7fff) << 1) | 1, at + 3)
}

function wrapped(ticks: number) {
  return Math.round(ticks) % 2 ** 33
}
