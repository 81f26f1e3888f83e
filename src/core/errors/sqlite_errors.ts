/** SQLite's primary result codes that the program tells apart. Extended codes have these in their low 8 bits. */
export const sqliteCode = { busy: 5, locked: 6, readOnly: 8, full: 13, corrupt: 11, notADatabase: 26 } as const

/**
 * The primary result code of an SQLite error, or undefined for any other error. Also works for errors that came from
 * another thread.
 */
export function sqliteErrorCode(error: unknown): number | undefined {
  const code = (error as { errcode?: unknown } | null)?.errcode
  return typeof code === 'number' ? code & 0xff : undefined
}

/** Whether the database file is damaged, as a whole or in the part that was asked for. */
export function isDamagedDatabase(error: unknown): boolean {
  const code = sqliteErrorCode(error)
  return code === sqliteCode.corrupt || code === sqliteCode.notADatabase
}
