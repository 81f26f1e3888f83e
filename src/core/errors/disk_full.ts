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

/** SQLite's extended code for the index of its log, which finds no room. */
const noRoomForLogIndex = 4874

export function isDiskFull(error: unknown): boolean {
  if (error instanceof DiskFull || sqliteErrorCode(error) === sqliteCode.full) return true
  const { code, errcode } = (error ?? {}) as { code?: unknown; errcode?: unknown }
  return code === 'ENOSPC' || errcode === noRoomForLogIndex
}
