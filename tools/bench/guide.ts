import { pipeline, Readable } from 'node:stream'
import { createGunzip, createGzip } from 'node:zlib'
import { insertChannels } from '../../src/database/fixture_rows.ts'
import { EpgRefreshService } from '../../src/features/epg/application/epg_refresh_service.ts'
import { readGuideFeed } from '../../src/features/epg/data/guide_reader.ts'
import { readGuide } from '../../src/host/workers/read_guide.ts'
import { inChunks } from '../provider/answer.ts'
import { startFileProvider } from './file_provider.ts'
import { timed, type BenchRow } from './row.ts'

/** Starts a provider that answers with a packed guide of 100 MB. */
const startGuideProvider = () => startFileProvider(Readable.from(inChunks(guide())).pipe(createGzip()))

const channelIds = Array.from({ length: 1000 }, (_, id) => `${id}.tv`)

/** A guide with 1,000 channels and 230 programmes for each. Its texts differ, so that it is packed like a real one. */
function* guide(): Generator<string> {
  let seed = 1
  const random = (below: number) => (seed = (seed * 48_271) % 0x7fffffff) % below
  const syllables = 'ka lo mi ra te su né vo pi dar len fos tri gan el or ist und ing ter cha mar bel ton'.split(' ')
  const some = <T>(count: number, make: () => T) => Array.from({ length: count }, make)
  const words = some(3000, () => some(1 + random(3), () => syllables[random(syllables.length)]).join(''))
  const text = (length: number) => some(length, () => words[Math.min(random(3000), random(3000))]).join(' ')
  const time = (minutes: number) =>
    `${new Date(Date.UTC(2030, 0, 1, 0, minutes)).toISOString().replace(/\D/g, '').slice(0, 14)} +0100`

  yield '<?xml version="1.0" encoding="UTF-8"?>\n<tv>\n'
  for (const id of channelIds) {
    yield `  <channel id="${id}">\n    <display-name>${text(2)}</display-name>\n  </channel>\n`
  }
  for (const id of channelIds) {
    for (let minutes = 0; minutes < 230 * 45; minutes += 45) {
      yield `  <programme start="${time(minutes)}" stop="${time(minutes + 45)}" channel="${id}">
    <title lang="en">${text(3)}</title>
    <sub-title lang="en">${text(2)} &amp; ${text(1)}</sub-title>
    <desc lang="en">${text(28)}</desc>
    <credits>
      <director>${text(2)}</director>
    </credits>
    <category lang="en">${text(1)}</category>
  </programme>\n`
    }
  }
  yield '</tv>\n'
}

export const guideRows: BenchRow[] = [
  {
    name: 'xmltv: 100 MB, gzip to programmes / unpack and decode',
    goal: 3.4,
    async prepare() {
      const { open, close } = await startGuideProvider()
      const unpack = (packed: AsyncIterable<Uint8Array>) =>
        pipeline(Readable.from(packed), createGunzip({ chunkSize: 256 * 1024 }), () => {})
      const request = { source: 'guide.xml.gz', channelIds: new Set(channelIds) }
      return {
        async run() {
          // Nearly all of the time for decoding goes into unpacking, which zlib does in a thread of its own. So the
          // ratio depends on how fast the processor is with JavaScript and with zlib, and is half as high again on a
          // single core.
          const decodeMs = await timed(async () => {
            const decoder = new TextDecoder()
            for await (const chunk of unpack(open())) decoder.decode(chunk as Buffer, { stream: true })
          })
          const readMs = await timed(async () => {
            for await (const _ of readGuideFeed(open(), request, unpack));
          })
          return readMs / decodeMs
        },
        close,
      }
    },
  },
  {
    name: 'guide: 230,000 programmes, gzip to the last row / bare inserts',
    goal: 1.5,
    async prepare() {
      const { runtime, bareInserts, clear, close } = await startGuideProvider()
      const service = new EpgRefreshService(runtime, readGuide)
      return {
        async run() {
          const now = new Date()
          const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
          const id = await runtime.database.playlists.insertPlaylist({
            ...playlist,
            epgUrl: 'http://host/guide.xml.gz',
          })
          const channels = channelIds.map((channelId) => ({
            playlistId: id,
            providerStreamId: channelId,
            name: channelId,
            streamUrl: `http://host/${channelId}`,
          }))
          await runtime.database.transaction(({ connection }) => insertChannels(connection, channels))
          const refreshMs = await timed(() => service.refreshPlaylist(id))
          const insertMs = await bareInserts('epg_programs')
          await clear()
          return refreshMs / insertMs
        },
        close,
      }
    },
  },
]
