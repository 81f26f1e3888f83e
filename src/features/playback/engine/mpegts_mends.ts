import MSEController, { type Segment } from 'mpegts.js/src/core/mse-controller.js'
import { placeMpegSound } from './mpeg_sound.ts'
import { mend, withParts } from './private_parts.ts'

/** The private parts of mpegts.js that are used here. */
interface Buffers {
  readonly _mimeTypes: { readonly audio: string | null }
  readonly _sourceBuffers: { readonly audio: SourceBuffer | null }
  readonly _pendingSegments: { readonly audio: PendingSegment[] }
}

interface PendingSegment extends Segment {
  /** `beginDts` is in milliseconds. */
  readonly info: { readonly beginDts: number }
  timestampOffset?: number
}

/** Places MPEG sound exactly, also after a loss. mpegts.js itself places it only once, and to a tenth of a second. */
export class ExactBuffers extends MSEController {
  readonly #placed = new WeakSet<Segment>()

  override _doAppendSegments() {
    mend('mpegts.js places MPEG sound once, to a tenth of a second, and forgets what is lost later', () =>
      this.#placeNext(),
    )
    super._doAppendSegments()
  }

  #placeNext() {
    const parts = withParts<Buffers>(this, '_mimeTypes.audio', '_sourceBuffers.audio', '_pendingSegments.audio')
    const buffer = parts._sourceBuffers.audio
    const [next] = parts._pendingSegments.audio
    if (parts._mimeTypes.audio !== 'audio/mpeg' || !buffer || buffer.updating) return
    if (!next || next.data.byteLength === 0 || this.#placed.has(next)) return
    const { info } = withParts<PendingSegment>(next, 'info.beginDts')
    next.data = placeMpegSound(buffer, new Uint8Array(next.data), info.beginDts / 1000).buffer
    delete next.timestampOffset
    this.#placed.add(next) // the same segment comes here again if the buffer was full
  }
}
