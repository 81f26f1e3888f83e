import { sendableError } from './error_data.ts'
import { sqliteCode, sqliteErrorCode } from './sqlite_errors.ts'

/** A large write stops while there is still room for the user's own small changes. */
export class DiskFull extends Error {
  static {
    sendableError('DiskFull', this)
  }
  constructor() {
    super('too little room is left on the disk')
  }
}

export function isDiskFull(error: unknown): boolean {
  if (error instanceof DiskFull || sqliteErrorCode(error) === sqliteCode.full) return true
  return (error as { code?: unknown } | null)?.code === 'ENOSPC'
}
