// The parts of mpegts.js that we use. As a whole it starts a worker anew for each stream.

declare module 'mpegts.js/src/core/transmuxing-worker.js' {
  /** Answers the messages of this worker. */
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
    /** Empty with the head of a track. */
    data: ArrayBuffer
  }

  /** Feeds a `<video>` with what the worker makes. */
  export default class MSEController {
    constructor(config: Readonly<Record<string, unknown>>)
    on(event: 'error', handle: (error: { readonly msg: string }) => void): void
    initialize(video: { getCurrentTime(): number; getReadyState(): number }): void
    getObjectURL(): string
    appendInitSegment(segment: Segment): void
    appendMediaSegment(segment: Segment): void
    endOfStream(): void
    destroy(): void
    _doAppendSegments(): void
  }
}
