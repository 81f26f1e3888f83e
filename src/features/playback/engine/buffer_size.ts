/** What libmpv may keep of a stream for a buffer of this length. */
export function bufferBytesForSeconds(seconds: number): number {
  return Math.min(Math.max(seconds, 4), 20) * 1_966_080
}
