import { steadyTime } from '../../../core/steady_clock.ts'
import { callAtSteady } from '../../../core/wall_clock.ts'
import type { RecordingFile } from '../data/recording_files.ts'
import type { CaptureEnd, HaltReason } from './capture_outcome.ts'

/** The state of a recording that is being captured, from when it is due until its outcome is stored. */
export class RunningCapture implements CaptureEnd {
  readonly id: number
  /** True after "Record now": the row has its times from the system's clock, and they move when somebody sets it. */
  readonly isUnplanned: boolean
  /** Resolves when nothing captures the recording any more. */
  ended = Promise.resolve()
  /** The playlist whose connection the capture uses, or null while it waits for a free one. */
  playlistId: number | null = null
  /** Resolves to true once the row says "running", and to false if the recording is no longer wanted. */
  isRowRunning = Promise.resolve(true)
  file: RecordingFile | null = null
  endedBy: HaltReason | null = null
  failure: string | null = null
  whyPartial: string | null = null
  whyEmpty: string | null = null
  readonly #ending = new AbortController()
  /** Aborts when the capture has to end. */
  readonly signal = this.#ending.signal
  /** When the capture ends, as a time of `steadyNow`: somebody may set the system's clock. */
  endAt = Infinity
  /** The same end by the system's clock. Null until the recording gets its connection. */
  #rowEndAt: Date | null = null
  #endMoved = new AbortController()

  constructor(id: number, isUnplanned: boolean) {
    this.id = id
    this.isUnplanned = isUnplanned
  }

  get bytes(): number {
    return this.file?.bytes ?? 0
  }

  /** Ends the capture. Of several reasons the first one counts. */
  end(reason: HaltReason | null = null) {
    if (!this.signal.aborted) this.endedBy = reason
    this.#ending.abort()
  }

  /** Moves the end, as when the next recording on the connection takes the last minutes, or gives them back. */
  moveEnd(at: Date) {
    if (at.getTime() === this.#rowEndAt?.getTime()) return
    this.#rowEndAt = at
    this.#endAtSteady(steadyTime(at))
  }

  /** Moves the end after the system's clock was set. If that clock may still be wrong, the end only moves later. */
  followClock(isRight: boolean) {
    if (!this.#rowEndAt) return
    const at = steadyTime(this.#rowEndAt)
    if (isRight || at > this.endAt) this.#endAtSteady(at)
  }

  #endAtSteady(at: number) {
    this.endAt = at
    this.#endMoved.abort()
    this.#endMoved = new AbortController()
    callAtSteady(at, () => this.end(), AbortSignal.any([this.signal, this.#endMoved.signal]))
  }

  /** Remembers why a part is missing. The first code counts, but any other says more than "started late". */
  note(code: string) {
    if (this.whyPartial === null || this.whyPartial === 'started_late') this.whyPartial = code
  }
}
