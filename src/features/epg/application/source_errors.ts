import { errorFromData, errorToData, type ErrorData } from '../../../core/errors/error_data.ts'
import { EpgFetchException, type EpgException } from '../data/epg_exceptions.ts'

/** A source's `lastError`: as data, because the user may read it in another language tomorrow. */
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
