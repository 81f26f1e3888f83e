/** How many bytes of a stream libmpv may keep for a buffer of this length. */
export function bufferBytesForSeconds(seconds: number): number {
  return Math.min(Math.max(seconds, 4), 20) * 1_966_080
}
