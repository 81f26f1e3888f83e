import { createReadStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { fixtureRuntime } from '../../src/platform/node/fixture_runtime.ts'
import { timed } from './row.ts'

/** A program's database, and a provider that answers whatever it is asked with one file. */
export async function startFileProvider(content: Iterable<string> | Readable) {
  const runtime = await fixtureRuntime()
  const file = join(runtime.folder, 'answer')
  await writeFile(file, content)
  const open = () => createReadStream(file, { highWaterMark: 256 * 1024 })
  const http = async ({ url }: { url: string }) => ({
    status: 200,
    headers: {},
    url,
    body: Readable.toWeb(open()) as ReadableStream<Uint8Array>,
  })
  const { database } = runtime
  return {
    open,
    runtime: { ...runtime, http },
    /**
     * Measures the least time that an import could take: inserts the table's finished rows again, in one go and with
     * the same indexes.
     */
    async bareInserts(table: string): Promise<number> {
      const rows = await database.transaction(({ connection }) => {
        const all = connection.values(`SELECT * FROM ${table}`)
        connection.exec(`DELETE FROM ${table}`)
        return all
      })
      const places = rows[0]!.map(() => '?').join()
      return timed(() =>
        database.transaction(({ connection }) => connection.runMany(`INSERT INTO ${table} VALUES (${places})`, rows)),
      )
    },
    clear: () => database.transaction(({ connection }) => connection.exec('DELETE FROM playlists')),
    close: () => runtime[Symbol.asyncDispose](),
  }
}
