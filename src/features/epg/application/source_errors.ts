import { errorFromData, errorToData, type ErrorData } from '../../../core/errors/error_data.ts'
import { setting } from '../../../core/settings/setting.ts'
import { byKey } from '../../../core/state/container.ts'
import { EpgFetchException, type EpgException } from '../data/epg_exceptions.ts'

/** Why a part of the playlist's guide, or all of it, was missing at its last refresh. */
export const guideProblem = byKey((playlistId: number) =>
  setting<string, Error | null>(`epg.problem.${playlistId}`, 'string', (stored) =>
    stored === undefined ? null : readSourceError(stored),
  ),
)

/** Writes a source's `lastError`. It is kept as data, because the user may read it in another language tomorrow. */
export function writeSourceError(error: EpgException): string {
  const { name, message, fields } = errorToData(error)
  return JSON.stringify({ name, message, fields } satisfies ErrorData)
}

export function readSourceError(lastError: string): Error {
  try {
    return errorFromData(JSON.parse(lastError) as ErrorData)
  } catch {
    return new EpgFetchException(lastError) // from an older version, in English
  }
}
