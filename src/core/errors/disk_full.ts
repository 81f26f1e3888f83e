import { sendableError } from './error_data.ts'
import { sqliteCode, sqliteErrorCode } from './sqlite_errors.ts'

/** Thrown by a large write when the disk is nearly full. The room that is left is for the user's own small changes. */
export class DiskFull extends Error {
  static {
    sendableError('DiskFull', this)
  }
  constructor() {
    super('too little room is left on the disk')
  }
}

/** SQLite's extended result code when the disk has no room for the index of the write-ahead log. */
const noRoomForLogIndex = 4874

export function isDiskFull(error: unknown): boolean {
  if (error instanceof DiskFull || sqliteErrorCode(error) === sqliteCode.full) return true
  const { code, errcode } = (error ?? {}) as { code?: unknown; errcode?: unknown }
  return code === 'ENOSPC' || errcode === noRoomForLogIndex
}
