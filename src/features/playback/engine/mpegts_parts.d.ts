// The parts of mpegts.js that we use. The library as a whole would start a new worker for each stream.

declare module 'mpegts.js/src/core/transmuxing-worker.js' {
  /** Makes this worker load transport streams and cut them into segments. It is controlled by messages. */
  export default function serveTransmuxing(worker: typeof globalThis): void
}

declare module 'mpegts.js/src/utils/logging-control.js' {
  const LoggingControl: { enableAll: boolean }
  export default LoggingControl
}

declare module 'mpegts.js/src/config.js' {
  export const defaultConfig: Readonly<Record<string, unknown>>
}

declare module 'mpegts.js/src/core/mse-controller.js' {
  export interface Segment {
    readonly type: 'video' | 'audio'
    /** Empty in the first segment of MPEG sound, which has no header. */
    data: ArrayBuffer
  }

  /** Feeds a `<video>` with the segments that the worker makes. */
  export default class MSEController {
    constructor(config: Readonly<Record<string, unknown>>)
    on(event: 'error', handle: (error: { readonly msg: string }) => void): void
    on(event: 'source_open', handle: () => void): void
    initialize(video: { getCurrentTime(): number; getReadyState(): number }): void
    getObjectURL(): string
    appendInitSegment(segment: Segment): void
    appendMediaSegment(segment: Segment): void
    endOfStream(): void
    destroy(): void
    _doAppendSegments(): void
  }
}
