import { AppLogger } from '../core/log/logger.ts'

export type BootStepStatus = 'ok' | 'inProgress' | 'error'

export interface BootTimelineEntry {
  readonly label: string
  readonly ms: number
  readonly status: BootStepStatus
}

/** The steps of the program's start with their times. The log has them too, to tell why a start was slow. */
export class BootTimeline {
  entries: readonly BootTimelineEntry[] = []
  #startedAt: number | null = null

  record(label: string, status: BootStepStatus = 'ok') {
    const ms = this.elapsedMs
    this.entries = [...this.entries, { label, ms, status }]
    AppLogger.info(`boot: ${ms}ms — ${label} (${status})`)
  }

  begin(label: string) {
    this.record(label, 'inProgress')
  }

  /** Ends the newest step with this label that is still in progress. */
  complete(label: string) {
    const index = this.entries.findLastIndex((entry) => entry.label === label && entry.status === 'inProgress')
    if (index < 0) return this.record(label)
    const ms = this.elapsedMs
    AppLogger.info(`boot: ${ms}ms — ${label} (done, ${ms - this.entries[index]!.ms}ms)`)
    this.entries = this.entries.with(index, { label, ms, status: 'ok' })
  }

  get elapsedMs(): number {
    this.#startedAt ??= performance.now()
    return Math.round(performance.now() - this.#startedAt)
  }
}

export const bootTimeline = new BootTimeline()
