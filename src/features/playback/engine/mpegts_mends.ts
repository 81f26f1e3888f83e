import { placeMpegSound } from './mpeg_sound.ts'
import { mend, withParts } from './private_parts.ts'

/** What mpegts.js keeps to itself. */
interface Player {
  readonly _player_engine: {
    readonly _transmuxer: { readonly _worker: { readonly objectURL: string } }
    readonly _mse_controller: {
      readonly _mimeTypes: { readonly audio: string | null }
      readonly _sourceBuffers: { readonly audio: SourceBuffer | null }
      readonly _pendingSegments: { readonly audio: Segment[] }
      appendMediaSegment(segment: object): void
      _doAppendSegments(): void
    }
  }
}

interface Segment {
  /** Empty with the head of a track. */
  data: ArrayBuffer
  /** In milliseconds. */
  readonly info: { readonly beginDts: number }
  timestampOffset?: number
}

const buffers = '_player_engine._mse_controller'

/** Three faults of the library. The player has its `<video>`, and loads. */
export function mendMpegts(player: object) {
  // A quarter of a megabyte each time.
  mend('mpegts.js never gives back the address that it makes for a worker', () => {
    const { _player_engine: engine } = withParts<Player>(player, '_player_engine._transmuxer._worker.objectURL')
    URL.revokeObjectURL(engine._transmuxer._worker.objectURL)
  })

  mend('mpegts.js fails where nobody can catch it when its worker still sends after the picture has failed', () => {
    const controller = withParts<Player>(player, `${buffers}.appendMediaSegment`)._player_engine._mse_controller
    const append = controller.appendMediaSegment
    controller.appendMediaSegment = (segment) => {
      try {
        append.call(controller, segment)
      } catch {
        // The `<video>` tells what has failed.
      }
    }
  })

  const misplaced = 'mpegts.js places MPEG sound once, to a tenth of a second, and forgets what is lost later'
  mend(misplaced, () => {
    const controller = withParts<Player>(
      player,
      `${buffers}._doAppendSegments`,
      `${buffers}._mimeTypes.audio`,
      `${buffers}._sourceBuffers.audio`,
      `${buffers}._pendingSegments.audio`,
    )._player_engine._mse_controller
    const placed = new WeakSet<Segment>()
    const appendNext = controller._doAppendSegments
    const placeNext = () => {
      const buffer = controller._sourceBuffers.audio
      const [next] = controller._pendingSegments.audio
      if (controller._mimeTypes.audio !== 'audio/mpeg' || !buffer || buffer.updating) return
      if (!next || next.data.byteLength === 0 || placed.has(next)) return
      const { info } = withParts<Segment>(next, 'info.beginDts')
      next.data = placeMpegSound(buffer, new Uint8Array(next.data), info.beginDts / 1000).buffer
      delete next.timestampOffset
      placed.add(next) // a full buffer takes it later, as it is now
    }
    controller._doAppendSegments = () => {
      mend(misplaced, placeNext)
      appendNext.call(controller)
    }
  })
}
