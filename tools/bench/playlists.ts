import { ArrivingText } from '../../src/core/text/arriving_text.ts'
import { playlistFromRow } from '../../src/database/records.ts'
import { importM3u } from '../../src/features/catalogue/data/m3u_import.ts'
import { parseM3u } from '../../src/features/catalogue/data/m3u_parser.ts'
import { Catalogue } from '../provider/catalogue.ts'
import { inChunks } from '../provider/answer.ts'
import { playlist } from '../provider/playlist.ts'
import { startFileProvider } from './file_provider.ts'
import { timed, type BenchRow } from './row.ts'

const entryCount = 200_000

async function prepareImport() {
  const catalogue = new Catalogue({ channels: entryCount, movies: 0, series: 0, guideChannels: entryCount })
  const account = { base: 'http://provider.example.com:8080', username: 'demo', password: 'demo' }
  const provider = await startFileProvider(inChunks(playlist(catalogue, account)))
  const { runtime } = provider
  const { playlists } = runtime.database
  return {
    ...provider,
    bareInserts: () => provider.bareInserts('channels'),
    async addPlaylist() {
      const now = new Date()
      const added = {
        name: 'TV',
        kind: 'm3u_url',
        m3uUrl: 'http://host/',
        userAgent: '',
        createdAt: now,
        updatedAt: now,
      }
      const id = await playlists.insertPlaylist(added)
      return playlistFromRow((await playlists.findPlaylistRow(id))!)
    },
    importInto: (into: ReturnType<typeof playlistFromRow>) => importM3u(runtime, into),
    mark: () =>
      runtime.database.transaction(({ connection }) =>
        connection.exec(`UPDATE playlists SET is_arranged = 1;
          UPDATE channels SET is_favorite = 1, custom_name = 'Mine', sort_order = 7 WHERE id % 50 = 0`),
      ),
  }
}

/**
 * Decodes a list in small pieces, as the program does. The time for larger ones would depend on how much memory the
 * process has had before.
 */
async function* decoded(bytes: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const text = new ArrivingText()
  for await (const chunk of bytes) yield* text.read(chunk)
}

export const playlistRows: BenchRow[] = [
  {
    name: 'm3u: 200,000 entries from a file / reading it as lines',
    goal: 2,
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
    goal: 1.1,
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
    goal: 0.88,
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
