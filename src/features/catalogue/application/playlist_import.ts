import { errorFromData, errorToData, sendableError, type ErrorData } from '../../../core/errors/error_data.ts'
import type { Async } from '../../../core/state/async.ts'
import type { ImportStep } from '../import_steps.ts'
import type { RefreshReport } from './playlist_refreshes.ts'

/** The newest import of a new playlist, as the user sees it. */
export interface PlaylistImport {
  /** Null before the first import. */
  result: Async<AddPlaylistResult> | null
  progress: ImportProgress
}

export interface AddPlaylistResult {
  report: RefreshReport
  /** What failed after channels had arrived. */
  warnings: unknown[]
}

export const importPhases = ['channels', 'movies', 'series', 'epg'] as const
export type ImportPhase = (typeof importPhases)[number]
export type ImportProgress = Readonly<Record<ImportPhase, PhaseProgress>>

export interface PhaseProgress {
  status: 'pending' | 'running' | 'complete' | 'failed'
  step?: ImportStep
  /** How many of the step's items are done, out of `total`. Both are left out if the step doesn't count its items. */
  done?: number
  total?: number
  /** How many items the whole phase has brought. */
  count: number
  /** Why the phase failed. `ImportCancelled` if the user has stopped the import. */
  error?: unknown
}

const pending: PhaseProgress = { status: 'pending', count: 0 }
export const noProgress: ImportProgress = { channels: pending, movies: pending, series: pending, epg: pending }

/** Thrown when the user has stopped the import. */
export class ImportCancelled extends Error {
  static {
    sendableError('ImportCancelled', this)
  }
  /** Whether the playlist stays, as it does when a resumed import is stopped. */
  readonly isKept: boolean

  constructor(isKept = false) {
    super('the import was cancelled')
    this.isKept = isKept
  }
}

/** Packs an import as text. Errors within other data would lose their class on the way to the page. */
export function packImport(shown: PlaylistImport): string {
  return JSON.stringify(shown, (_, value: unknown) => (value instanceof Error ? { $error: errorToData(value) } : value))
}

export function unpackImport(packed: string): PlaylistImport {
  return JSON.parse(packed, (_, value: { $error?: ErrorData } | null) =>
    value?.$error ? errorFromData(value.$error) : value,
  ) as PlaylistImport
}
