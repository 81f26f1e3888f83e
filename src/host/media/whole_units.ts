import { packetBytes } from '../../core/network/transport_packets.ts'
import { roleOfPicture } from './coded_picture.ts'
import { distance, shownAt } from './stream_clock.ts'

/** The shortest head of a unit. */
const leastHeadBytes = 9
/** How much of a unit isn't counted by the length in its head (PES_packet_length). */
const uncountedBytes = 6
/** No coded picture is larger. A unit that grows beyond this comes from a stream without picture starts. */
const mostUnitBytes = 8 * 1024 * 1024
/** How many pictures are left out before the next is taken for a key frame. Some encoders never send one. */
const mostPicturesInVain = 300

/**
 * Passes on only whole pictures and pieces of sound of one track, called units. Packets get lost on their way from the
 * broadcaster, and a browser gives up for good at the first picture that can't be decoded: one with a hole, or one that
 * builds on a lost one. So after a loss the picture stands still up to the next key frame.
 */
export class WholeUnits {
  /** How many bytes of content have come in all. */
  contentBytes = 0
  readonly mime: string
  /** The packets of the present unit so far. */
  readonly #unit = new Packets()
  #unitBytes = 0
  /** The present unit's length by its head. 0 if the head has none: then the unit ends where the next one begins. */
  #declaredBytes = 0
  /** Whether the next packet belongs to the present unit. */
  #isOpen = false
  /** Whether the present unit lacks something, so that its packets are left out up to the next unit. */
  #isBroken = false
  /** Whether the last packet was filled up with padding, as only the last packet of a unit is. */
  #isPadded = false
  #counter = -1
  /** Below zero if the packets' counter doesn't go on from one unit to the next. Then it tells nothing about losses. */
  #trust = 0
  #missesPicture = false
  #picturesInVain = 0
  /** When the key frame after a loss is shown. Later pictures that are shown before it build on lost ones. */
  #resumesAt: number | null = null

  constructor(mime: string) {
    this.mime = mime
  }

  /** Takes the packet at `at`, whose content begins at `content`. Units that are complete by now go to `to`. */
  take(bytes: Buffer, at: number, content: number, to: Packets) {
    const end = at + packetBytes
    const starts = (bytes[at + 1]! & 0x40) !== 0
    // Too little for the head of a unit: the packet is damaged, and as good as lost.
    if (starts && end - content < leastHeadBytes) return
    const lost = this.#countLost(bytes[at + 3]! & 15, starts)
    if (lost > 0) this.#noticeLoss(lost, starts, to)
    if (starts) this.#begin(bytes.readUInt16BE(content + 4), to)
    this.contentBytes += end - content
    if (!this.#isOpen) return to.add(bytes, at, end) // before the first unit, or after the end of one
    this.#isPadded = isPadded(bytes, at, content)
    this.#unitBytes += end - content
    if (this.#unit.length > mostUnitBytes) this.#isBroken = true
    if (!this.#isBroken) this.#unit.add(bytes, at, end)
    if (this.#declaredBytes > 0 && this.#unitBytes >= this.#declaredBytes) this.end(to)
  }

  /** Ends the present unit, and passes it on if it can be shown. */
  end(to: Packets) {
    if (this.#isOpen && !this.#isBroken && this.#canBeShown()) to.add(this.#unit.bytes, 0, this.#unit.length)
    this.#isOpen = false
  }

  /** How many packets were lost before this one, by the packets' counter (continuity_counter). */
  #countLost(counter: number, starts: boolean): number {
    const last = this.#counter
    this.#counter = counter
    if (last < 0) return 0
    // Some encoders always send the same counter.
    const lost = counter === last ? 0 : (counter - last - 1) & 15
    if (starts) this.#trust = Math.min(this.#trust + (lost === 0 ? 1 : -1), 10)
    return this.#trust < 0 ? 0 : lost
  }

  /** Ends the present unit when the next one begins, or when what follows it was lost. */
  #complete(to: Packets) {
    const length = this.#unitBytes - uncountedBytes
    // Writes the picture's length into its head, or a player would wait for the next picture to know it is complete.
    if (this.#isPicture && this.#unit.length > 0 && this.#declaredBytes === 0 && length <= 0xffff) {
      this.#head.writeUInt16BE(length, 4)
    }
    this.end(to)
  }

  #begin(length: number, to: Packets) {
    this.#complete(to)
    this.#unit.length = this.#unitBytes = 0
    this.#isOpen = true
    this.#isBroken = false
    this.#declaredBytes = length && length + uncountedBytes
  }

  #noticeLoss(lost: number, starts: boolean, to: Packets) {
    if (this.#isOpen && !this.#isPadded) {
      this.#isBroken = true
      // A single lost packet harms only this picture, and later ones only if they need it.
      if (lost > 1 || this.#roleOfPicture() !== 'extra') this.#missesPicture = true
    } else {
      // The present unit has come whole, so others were lost.
      this.#complete(to)
      this.#missesPicture = true
    }
    if (starts) return
    // The beginning of the present unit is among the lost packets, and its length, too.
    this.#isOpen = this.#isBroken = true
    this.#declaredBytes = 0
  }

  get #isPicture() {
    return this.mime.startsWith('video/')
  }

  /** Whether the present unit can be decoded, in spite of what was lost before it. */
  #canBeShown(): boolean {
    if (!this.#isPicture || (!this.#missesPicture && this.#resumesAt === null)) return true
    const time = shownAt(this.#head)
    if (this.#missesPicture) {
      if (this.#roleOfPicture() !== 'start' && ++this.#picturesInVain < mostPicturesInVain) return false
      this.#missesPicture = false
      this.#picturesInVain = 0
      this.#resumesAt = time
      return true
    }
    if (time !== null && distance(time, this.#resumesAt!) < 0) return false
    this.#resumesAt = null
    return true
  }

  /** The content of the unit's first packet. */
  get #head() {
    const { bytes } = this.#unit
    return bytes.subarray(4 + ((bytes[3]! & 0x20) === 0 ? 0 : 1 + bytes[4]!), packetBytes)
  }

  #roleOfPicture() {
    return this.#unit.length === 0 ? null : roleOfPicture(this.mime, this.#head.subarray(leastHeadBytes))
  }
}

/** Whether a packet is filled up with padding. A clock in its head doesn't count as padding. */
function isPadded(bytes: Buffer, at: number, content: number): boolean {
  const fieldBytes = content - at - 4
  const flags = fieldBytes > 1 ? bytes[at + 5]! : 0
  const usedBytes = flags === 0 ? 0 : (flags & 0x10) === 0 ? 2 : 8
  return fieldBytes > usedBytes && (flags & 0x0f) === 0 // no other fields are in there
}

/** Collects packets in one buffer, which grows as needed. */
export class Packets {
  bytes = Buffer.allocUnsafe(64 * 1024)
  length = 0

  add(source: Buffer, from: number, to: number) {
    const length = this.length + to - from
    if (length > this.bytes.length) {
      const larger = Buffer.allocUnsafe(2 * length)
      this.bytes.copy(larger, 0, 0, this.length)
      this.bytes = larger
    }
    source.copy(this.bytes, this.length, from, to)
    this.length = length
  }

  take(): Buffer {
    const taken = Buffer.from(this.bytes.subarray(0, this.length))
    this.length = 0
    return taken
  }
}
