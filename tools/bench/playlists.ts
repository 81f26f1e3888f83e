import { createReadStream } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { channels } from '../../src/database/schema.ts'
import { playlistFromRow } from '../../src/database/records.ts'
import { importM3u } from '../../src/features/playlists/data/m3u_import.ts'
import { parseM3u } from '../../src/features/playlists/data/m3u_parser.ts'
import { fixtureRuntime } from '../../src/platform/node/fixture_runtime.ts'
import { Catalogue } from '../provider/catalogue.ts'
import { inChunks } from '../provider/answer.ts'
import { playlist } from '../provider/playlist.ts'
import type { BenchRow } from './row.ts'

const entryCount = 200_000

/** A program's database, and a provider whose playlist is a file. */
async function prepareImport() {
  const runtime = await fixtureRuntime()
  const file = join(runtime.folder, 'playlist.m3u')
  const catalogue = new Catalogue({ channels: entryCount, movies: 0, series: 0, guideChannels: entryCount })
  const account = { base: 'http://provider.example.com:8080', username: 'demo', password: 'demo' }
  await writeFile(file, inChunks(playlist(catalogue, account)))
  const open = () => createReadStream(file, { highWaterMark: 256 * 1024 })
  const { database } = runtime

  const addPlaylist = async () => {
    const now = new Date()
    const kind = 'm3u_url'
    const id = await database.playlists.insertPlaylist({
      name: 'TV',
      kind,
      m3uUrl: 'http://host/',
      userAgent: '',
      createdAt: now,
      updatedAt: now,
    })
    return playlistFromRow((await database.playlists.findPlaylistRow(id))!)
  }
  const http = async ({ url }: { url: string }) => ({
    status: 200,
    headers: {},
    url,
    body: Readable.toWeb(open()) as ReadableStream<Uint8Array>,
  })
  const clear = () => database.transaction(({ connection }) => connection.exec('DELETE FROM playlists'))

  /** The floor: the same rows, ready, one after another into the same table and indexes. */
  async function bareInserts(): Promise<number> {
    const names = Object.values(channels.columns).map(({ name }) => `"${name}"`)
    const sql = `INSERT INTO channels (${names.join()}) VALUES (${names.map(() => '?').join()})`
    const rows = await database.transaction(({ connection }) => connection.values('SELECT * FROM channels'))
    await database.transaction(({ connection }) => connection.exec('DELETE FROM channels'))
    return timed(() => database.transaction(({ connection }) => connection.runMany(sql, rows as unknown[][])))
  }
  return {
    open,
    addPlaylist,
    clear,
    bareInserts,
    importInto: async (into: Awaited<ReturnType<typeof addPlaylist>>) => importM3u({ ...runtime, http }, into),
    mark: () =>
      database.transaction(({ connection }) =>
        connection.exec("UPDATE channels SET is_favorite = 1, custom_name = 'Mine', sort_order = 7 WHERE id % 50 = 0"),
      ),
    close: () => runtime[Symbol.asyncDispose](),
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

async function* decoded(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  for await (const chunk of bytes) yield decoder.decode(chunk, { stream: true })
}

export const playlistRows: BenchRow[] = [
  {
    name: 'm3u: 200,000 entries from a file / reading it as lines',
    goal: 3.5,
    async prepare() {
      const { open, close } = await prepareImport()
      return {
        async run() {
          const linesMs = await timed(async () => {
            let rest = ''
            for await (const text of decoded(open())) rest = (rest + text).split('\n').pop()!
          })
          const entriesMs = await timed(async () => {
            for await (const _ of parseM3u(decoded(open())));
          })
          return entriesMs / linesMs
        },
        close,
      }
    },
  },
  {
    name: 'import: 200,000 channels, file to commit / bare inserts',
    goal: 1.6,
    async prepare() {
      const { addPlaylist, importInto, bareInserts, clear, close } = await prepareImport()
      return {
        async run() {
          const playlist = await addPlaylist()
          const importMs = await timed(() => importInto(playlist))
          const bareMs = await bareInserts()
          await clear()
          return importMs / bareMs
        },
        close,
      }
    },
  },
  {
    name: 'refresh: the same again, marks kept / bare inserts',
    goal: 1.3,
    async prepare() {
      const { addPlaylist, importInto, bareInserts, mark, clear, close } = await prepareImport()
      return {
        async run() {
          const playlist = await addPlaylist()
          await importInto(playlist)
          await mark()
          const refreshMs = await timed(() => importInto(playlist))
          const bareMs = await bareInserts()
          await clear()
          return refreshMs / bareMs
        },
        close,
      }
    },
  },
]
