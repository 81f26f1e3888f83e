/*
 * Runs the whole program on a library, overwrites the pages of two tables on disk while the host
 * is down, and starts it again. The live page must still list its channel, and the notice of the
 * damage must not come back once it has been dismissed.
 */
import { closeSync, openSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { configureLogger } from '../core/log/logger.ts'
import { openConnection } from '../platform/node/open_database.ts'
import { TestProgram } from './test_program.ts'

test('a library that is damaged comes back with what can be read, and the user hears of it once', async () => {
  configureLogger({ print: () => {} })
  const program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  try {
    await program.host.close()
    const path = join(program.home, 'documents', 'qorvane.sqlite')
    const connection = await openConnection(path, 'write')
    const pages = connection
      .values("SELECT pageno FROM dbstat WHERE name IN ('playlists', 'movies')")
      .flat() as number[]
    connection.close()
    const file = openSync(path, 'r+')
    // Pages count from 1, so page 3 begins at byte 8192. Their numbers had to be looked up before
    // this, while SQLite could still read the file.
    for (const page of pages) writeSync(file, Buffer.alloc(4096, 0xa7), 0, 4096, (page - 1) * 4096)
    closeSync(file)

    await program.startHostAgain()
    const page = await program.open('/home')
    const notice = page.getByRole('dialog', { name: 'Your library was damaged' })
    await notice.waitFor()
    await page.keyboard.press('Enter')
    await notice.waitFor({ state: 'hidden' })
    await page.goto(new URL('/live', page.url()).href)
    await page.getByText('FR | Sport 2 HD').waitFor()
    expect(await notice.count()).toBe(0)
  } finally {
    await program.close()
  }
})
