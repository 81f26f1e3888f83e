import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import type { RecordingFiles } from '../data/recording_files.ts'
import { CaptureEngine } from './capture_engine.ts'

/** `pending`: it can't be done now, and is done as soon as it can. */
export type HaltOutcome = 'stopped' | 'cancelled' | 'repairedPhantom' | 'pending'

/** What the page asks of recordings beyond their rows. Lives in the `recordings` worker, so a capture outlives the page. */
export class RecordingControl {
  readonly #runtime: WorkerRuntime
  readonly #engine: CaptureEngine

  constructor(runtime: WorkerRuntime, files: RecordingFiles) {
    this.#runtime = runtime
    this.#engine = new CaptureEngine(runtime, files)
  }

  /** Begins to record a pending row at once. How it goes, the row tells. */
  async startCapture(id: number) {
    // Ends with the recording; its failures stand in the row.
    this.#engine.capture(id).catch(() => {})
  }

  async halt(id: number, cancels: boolean): Promise<HaltOutcome> {
    const outcome = cancels ? 'cancelled' : 'stopped'
    if (await this.#engine.halt(id, cancels ? 'cancel' : 'stop')) return outcome
    if (cancels) await this.#runtime.database.recordings.transitionStatus(id, 'pending', 'cancelled', new Date())
    return outcome
  }
}
