import type { FileHandle } from 'node:fs/promises'
import { bytesToFindPackets, findPackets, packetBytes } from '../../core/network/transport_packets.ts'
import { clockAt, ticksInAll, ticksPerSecond } from './stream_clock.ts'

/** A place in the file, and how much was recorded before it. */
interface Place {
  readonly byte: number
  readonly seconds: number
}

/** A time of the encoder's clock, and its place in the file. */
interface Reading {
  readonly byte: number
  readonly ticks: number
}

/** Into how many parts a file is divided at most. Only the first clock in each is read. */
const mostCells = 1000
const leastCellBytes = 64 * 1024
const sampleBytes = 64 * 1024

/**
 * Tells how long a recorded transport stream is, and where in the file each time is. The clock jumps where the stream
 * was gone or its encoder started again, so its first and last time don't tell the length. Only samples are read, since
 * the file may have gigabytes.
 */
export class RecordingTimeline {
  readonly #places: readonly Place[]
  readonly seconds: number

  constructor(places: readonly Place[]) {
    this.#places = places
    this.seconds = places.at(-1)!.seconds
  }

  /** Reads the timeline of a file. Null if the file has no clock. */
  static async read(file: FileHandle, size: number): Promise<RecordingTimeline | null> {
    const cellBytes = Math.max(size / mostCells, leastCellBytes)
    const readings: Reading[] = []
    for (let byte = 0; byte < size; byte += cellBytes) {
      const reading = await readClock(file, byte, Math.min(byte + cellBytes, size))
      if (reading) readings.push(reading)
    }
    const pairs = readings.slice(1).map((to, i) => [readings[i]!, to] as const)
    // The clock rarely jumps, so the median rate is that of a place without a jump.
    const rates = pairs.map(([from, to]) => secondsBetween(from, to) / (to.byte - from.byte)).sort((a, b) => a - b)
    const secondsPerByte = rates[rates.length >> 1]
    if (!secondsPerByte) return null

    const places: Place[] = [{ byte: 0, seconds: 0 }]
    for (const [from, to] of pairs) {
      const seconds = await playedBetween(file, from, to, secondsPerByte)
      places.push({ byte: to.byte, seconds: places.at(-1)!.seconds + seconds })
    }
    const last = places.at(-1)!
    places.push({ byte: size, seconds: last.seconds + (size - last.byte) * secondsPerByte })
    return new RecordingTimeline(places)
  }

  /** The last known place that isn't after this time. */
  placeBefore(seconds: number): Place {
    return this.#places.findLast((place) => place.seconds <= seconds) ?? this.#places[0]!
  }
}

/**
 * The seconds that were recorded between two readings. If the clock has jumped between them, the place of the jump is
 * looked for in ever smaller parts, and the jump left out.
 */
async function playedBetween(file: FileHandle, from: Reading, to: Reading, secondsPerByte: number): Promise<number> {
  const told = secondsBetween(from, to)
  const bytes = to.byte - from.byte
  const usual = bytes * secondsPerByte
  // The clock hasn't jumped if it is only somewhat ahead of what the bytes suggest: quiet pictures take few bytes.
  if (told < 1.5 * usual + 5) return told
  const middle = bytes < leastCellBytes ? null : await readClock(file, from.byte + bytes / 2, to.byte)
  // Without a reading between the two, the place of the jump can't be found more exactly.
  if (!middle || middle.byte >= to.byte) return usual
  return (
    (await playedBetween(file, from, middle, secondsPerByte)) + (await playedBetween(file, middle, to, secondsPerByte))
  )
}

/** The seconds from one reading to the next. They are many hours if the clock has gone back, since it has 33 bits. */
const secondsBetween = (from: Reading, to: Reading) =>
  ((to.ticks - from.ticks + ticksInAll) % ticksInAll) / ticksPerSecond

async function readClock(file: FileHandle, from: number, to: number): Promise<Reading | null> {
  for (let start = Math.floor(from); start < to; start += sampleBytes - bytesToFindPackets) {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(sampleBytes), 0, sampleBytes, start)
    const bytes = buffer.subarray(0, bytesRead)
    let next = findPackets(bytes)
    while (next && next.at + packetBytes <= bytes.length) {
      const { at, distance } = next
      const ticks = clockAt(bytes, at)
      if (ticks !== null) return { byte: start + at, ticks }
      next = findPackets(bytes, at + distance)
    }
  }
  return null
}
