import { AppLogger } from '../core/log/logger.ts'

export type BootStepStatus = 'ok' | 'inProgress' | 'error'

export interface BootTimelineEntry {
  readonly label: string
  readonly ms: number
  readonly status: BootStepStatus
}

/** The steps of this start with their times, for the log and for whoever looks into a slow one. */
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

  /** Closes the newest step of that name that was begun. */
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
