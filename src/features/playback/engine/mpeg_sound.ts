/**
 * Makes frames of MPEG sound (MP2, MP3) play from `startSeconds` on. They have no times of their own: Chromium plays
 * one after the other. Missing ones are replaced by silence, or the picture would wait for them for ever. Returns what
 * is to be appended to `buffer`.
 */
export function placeMpegSound(buffer: SourceBuffer, frames: Uint8Array<ArrayBuffer>, startSeconds: number) {
  const missingSeconds = startSeconds - buffer.timestampOffset // `timestampOffset` is where the last frame ended
  const silence = silentFrame(frames)
  const count = Math.round(missingSeconds / silence.seconds)
  if (count === 0) return frames
  if (buffer.buffered.length === 0 || count < 0 || missingSeconds > longestSilenceSeconds) {
    buffer.timestampOffset = startSeconds
    return frames
  }
  const { length } = silence.bytes
  const filled = new Uint8Array(count * length + frames.length)
  for (let i = 0; i < count; i++) filled.set(silence.bytes, i * length)
  filled.set(frames, count * length)
  return filled
}

/**
 * The longest gap that is filled with silence. A longer one means that the stream has jumped, not that sound was lost.
 */
const longestSilenceSeconds = 30

/** Makes a silent frame in the format of the given frame: a header with nothing but zeros behind it. */
function silentFrame([sync = 0, kind = 0, rates = 0, channels = 0]: Uint8Array) {
  const version = (kind >> 3) & 3
  const isFirstVersion = version === 3
  const isLayer3 = ((kind >> 1) & 3) === 1
  const sampleRate = [44_100, 48_000, 32_000][(rates >> 2) & 3]! / (isFirstVersion ? 1 : version === 2 ? 2 : 4)
  const samples = isLayer3 && !isFirstVersion ? 576 : 1152
  // 0x40 in the header stands for these bit rates, the fourth in the tables of the MPEG standard. MP2 allows lower ones
  // only for mono.
  const bitRate = !isFirstVersion ? 32_000 : isLayer3 ? 56_000 : 64_000
  const bytes = new Uint8Array(Math.floor(((samples / 8) * bitRate) / sampleRate))
  // Sets the header's bit for "no checksum", since a checksum would have to be right.
  bytes.set([sync, kind | 1, 0x40 | (rates & 0x0c), channels])
  return { bytes, seconds: samples / sampleRate }
}
