import { expect, test } from 'vitest'
import { hasPackets, packetBytes, syncByte } from './transport_packets.ts'

/** Bytes in which packets seem to begin from `at` on. */
function bytesWith(count: number, at: number, distance = packetBytes) {
  const bytes = new Uint8Array(2000)
  for (let i = 0; i < count; i++) bytes[at + i * distance] = syncByte
  return bytes
}

test.each([
  ['a channel that begins in the middle of a packet', bytesWith(5, 100), true],
  ['packets that each come with a time', bytesWith(5, 4, packetBytes + 4), true],
  ['a film that looks like a few packets by accident', bytesWith(3, 100), false],
])('packets are told from accidents: %s', (_, bytes, expected) => {
  expect(hasPackets(bytes)).toBe(expected)
})
