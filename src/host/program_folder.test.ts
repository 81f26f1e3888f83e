import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sqliteCode } from '../core/errors/sqlite_errors.ts'
import { makeProgramFolder } from './program_folder.ts'

test('a disk that refuses all locks is named, with the way out', () => {
  const folder = mkdtempSync(join(tmpdir(), 'qorvane-folder-'))
  vi.stubEnv('QORVANE_HOME', folder)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  expect(makeProgramFolder()).toBe(folder)
  const busy = Object.assign(new Error('database is locked'), { errcode: sqliteCode.busy })
  const exec = vi.spyOn(DatabaseSync.prototype, 'exec').mockThrow(busy)
  onTestFinished(() => exec.mockRestore())
  expect(makeProgramFolder).toThrow(/can't lock files.*QORVANE_HOME/)
  expect(readdirSync(folder)).toEqual([])
})
