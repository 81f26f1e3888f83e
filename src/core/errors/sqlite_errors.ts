/** SQLite's result codes that we branch on; the extended ones carry them in their low 8 bits. */
export const sqliteCode = { busy: 5, locked: 6, readOnly: 8, full: 13, corrupt: 11, notADatabase: 26 } as const

/** The primary result code of an SQLite error, or none for any other error. It survives every border. */
export function sqliteErrorCode(error: unknown): number | undefined {
  const code = (error as { errcode?: unknown } | null)?.errcode
  return typeof code === 'number' ? code & 0xff : undefined
}

/** The file itself can't be read, as a whole or where the answer stands. */
export function isDamagedDatabase(error: unknown): boolean {
  const code = sqliteErrorCode(error)
  return code === sqliteCode.corrupt || code === sqliteCode.notADatabase
}
