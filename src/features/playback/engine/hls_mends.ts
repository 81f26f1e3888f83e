import Hls, { BufferController } from 'hls.js'
import { placeMpegSound } from './mpeg_sound.ts'
import { mend, withParts } from './private_parts.ts'

/** The private parts of hls.js that are used here. */
interface Buffers {
  readonly tracks: Readonly<Record<string, Track>>
  updateTimestampOffset(buffer: SourceBuffer, ...more: unknown[]): void
  appendExecutor(data: Uint8Array<ArrayBuffer>, type: string): void
}

interface Track {
  readonly buffer: SourceBuffer
}

const misplaced = 'hls.js places MPEG sound where its segment begins, and only to a tenth of a second'

/** Replaces the buffer controller of hls.js, so that MPEG sound plays exactly in time with the picture. */
export class ExactBuffers extends BufferController {
  constructor(...[hls, fragments]: ConstructorParameters<typeof BufferController>) {
    const starts = new WeakMap<Uint8Array, number>()
    // Notes where the sound starts. Registered before the library's own listener, which may append the sound at once.
    hls.on(Hls.Events.BUFFER_APPENDING, (_, { type, data, frag }) => {
      const { audio } = frag.elementaryStreams
      if (type === 'audio' && audio) starts.set(data, audio.startPTS)
    })
    super(hls, fragments)
    mend(misplaced, () =>
      placeExactly(withParts<Buffers>(this, 'tracks', 'updateTimestampOffset', 'appendExecutor'), starts),
    )
  }
}

function placeExactly(buffers: Buffers, starts: WeakMap<Uint8Array, number>) {
  const { updateTimestampOffset: update, appendExecutor: append } = buffers
  buffers.updateTimestampOffset = (buffer, ...more) => {
    if (!isRaw(buffer)) update.call(buffers, buffer, ...more)
  }
  buffers.appendExecutor = (data, type) => {
    const start = starts.get(data)
    const track = buffers.tracks[type]
    const placed = mend(misplaced, () => {
      if (start === undefined || !track) return data
      const { buffer } = withParts<Track>(track, 'buffer')
      return isRaw(buffer) ? placeMpegSound(buffer, data, start) : data
    })
    append.call(buffers, placed ?? data, type)
  }
}

/** Whether the buffer takes frames that carry no times, such as those of MPEG sound. */
const isRaw = ({ mode }: SourceBuffer) => mode === 'sequence'
