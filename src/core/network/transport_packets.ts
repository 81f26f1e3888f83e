/** An MPEG transport stream consists of packets of this length. Each begins with `syncByte`. */
export const packetBytes = 188
export const syncByte = 0x47

/** Distances between the starts of packets. Some recorders put a time of 4 bytes before each packet. */
const distances = [packetBytes, packetBytes + 4]
/** How many bytes `findPackets` needs: three packets in a row are no accident. */
export const bytesToFindPackets = 2 * distances[1]! + 1
/** How far into a transport stream its first packet may be. Some streams begin with the rest of other data. */
export const mostBytesBeforePackets = 256 * 1024

/** Where packets begin, and how far apart they are. Null if there are none, or too few bytes to tell. */
export function findPackets(bytes: Uint8Array, from = 0): { at: number; distance: number } | null {
  for (let at = bytes.indexOf(syncByte, from); at >= 0; at = bytes.indexOf(syncByte, at + 1)) {
    const distance = distances.find((distance) => [1, 2].every((i) => bytes[at + i * distance] === syncByte))
    if (distance) return { at, distance }
  }
  return null
}

export const hasPackets = (bytes: Uint8Array) => findPackets(bytes) !== null
