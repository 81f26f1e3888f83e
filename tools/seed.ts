/**
 * Fills the program's database with channels for trying things: `npm run seed -- --channels 50000`. They stand in a
 * playlist "Sample"; a second run replaces them. They play while the sample provider runs (`npm run provider`).
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { AccessObjects } from '../src/database/access_objects.ts'
import type { Connection } from '../src/database/connection.ts'
import { insertChannels, insertMovies, insertSeries } from '../src/database/fixture_rows.ts'
import { openConnection } from '../src/platform/node/open_database.ts'
import { usualChannels } from './provider/catalogue.ts'
import { numberOf, tellMistakes } from './by_hand.ts'
import { takeProgramFolder } from './taken_folder.ts'

const words = 'News Sport Cinema Kids Music Nature History Science Travel Food Comedy Drama Action Classic'.split(' ')
const lands = ['UK', 'FR', 'ES', 'DE', 'IT', 'MA', 'EG', 'US']
/**
 * An address where nobody answers. By default the channels lead there, since a provider that runs on this machine would
 * take part in tests.
 */
const nobody = 'http://127.0.0.1:9'

/** Adds the playlist with `count` channels, spread over its categories. Returns the playlist's id. */
export function seedChannels(
  connection: Connection,
  count: number,
  { categoryCount = words.length, provider = nobody } = {},
): number {
  const db = new AccessObjects(connection)
  return connection.transaction(() => {
    connection.run("DELETE FROM playlists WHERE name = 'Sample'")
    const now = new Date()
    const playlistId = db.playlists.insertPlaylist({
      name: 'Sample',
      kind: 'm3u_url',
      // Pictures from this machine are shown only for playlists that come from it, too.
      host: provider,
      userAgent: 'VLC',
      createdAt: now,
      updatedAt: now,
    })
    const categoryIds = Array.from({ length: categoryCount }, (_, sortOrder) => {
      const name = words[sortOrder] ?? `${words[sortOrder % words.length]} ${sortOrder + 1}`
      return connection.run(
        "INSERT INTO categories (playlist_id, provider_category_id, name, kind, sort_order) VALUES (?, ?, ?, 'live', ?)",
        [playlistId, name, name, sortOrder],
      ).lastInsertRowid
    })
    const channels = Array.from({ length: count }, (_, i) => ({
      playlistId,
      categoryId: categoryIds[i % categoryIds.length]!,
      providerStreamId: `sample.${i}`,
      name: `${lands[i % lands.length]} | ${words[i % words.length]} ${i + 1} HD`,
      logoUrl: `${provider}/logo/${i}.png`,
      // The provider has fewer channels, so these repeat. `sample` tells them apart: a recording knows its channel by
      // the address.
      streamUrl: `${provider}/live/demo/demo/${1 + (i % usualChannels)}.ts?sample=${i}`,
      sortOrder: i,
    }))
    insertChannels(connection, channels)
    return playlistId
  })
}

const minutes = [30, 45, 90, 15, 60, 120, 5, 25]

/**
 * Adds programmes for the playlist's channels, from `daysBack` days before last midnight to `daysAhead` days after it.
 * The channels' archive goes back three days.
 */
export function seedGuide(connection: Connection, playlistId: number, { daysBack = 1, daysAhead = 1 } = {}) {
  const db = new AccessObjects(connection)
  const daySeconds = 24 * 60 * 60
  const midnight = Math.floor(Date.now() / 1000 / daySeconds) * daySeconds
  connection.transaction(() => {
    connection.run('UPDATE channels SET tv_archive = 1, tv_archive_duration = ? WHERE playlist_id = ?', [
      3 * daySeconds * 1_000_000,
      playlistId,
    ])
    const [epgChannelId] = db.epgChannels.insertChannels([{ playlistId, providerChannelId: 'all', displayNames: [] }])
    const ids = connection
      .values('SELECT provider_stream_id FROM channels WHERE playlist_id = ? ORDER BY sort_order', [playlistId])
      .flat()
    for (const [index, providerChannelId] of (ids as string[]).entries()) {
      const programmes: Parameters<typeof db.epgProgrammes.insertProgrammes>[0][number][] = []
      let start = midnight - daysBack * daySeconds
      while (start < midnight + daysAhead * daySeconds) {
        const at = index + programmes.length
        const stop = start + minutes[at % minutes.length]! * 60
        programmes.push({
          playlistId,
          epgChannelId: epgChannelId!,
          providerChannelId,
          start: new Date(start * 1000),
          stop: new Date(stop * 1000),
          title: `${words[at % words.length]} ${index + 1}.${programmes.length + 1}`,
        })
        start = stop
      }
      db.epgProgrammes.insertProgrammes(programmes)
    }
  })
}

/** Adds `count` films and as many series to the playlist, each kind in `categoryCount` categories of the same size. */
export function seedTitles(connection: Connection, playlistId: number, count: number, categoryCount: number) {
  const titles = (kind: 'vod' | 'series') => {
    const categoryIds = Array.from(
      { length: categoryCount },
      (_, i) =>
        connection.run(
          'INSERT INTO categories (playlist_id, provider_category_id, name, kind, sort_order) VALUES (?, ?, ?, ?, ?)',
          [playlistId, `${kind}.${i}`, `${words[i % words.length]} ${i + 1}`, kind, i],
        ).lastInsertRowid,
    )
    return Array.from({ length: count }, (_, i) => ({
      playlistId,
      categoryId: categoryIds[Math.floor((i * categoryCount) / count)]!,
      posterUrl: `${nobody}/poster/${i + 1}.png`,
      rating: String((i % 100) / 10),
      year: 1980 + (i % 45),
      sortOrder: i,
    }))
  }
  connection.transaction(() => {
    const films = titles('vod').map((film, i) => ({
      ...film,
      providerStreamId: `${i + 1}`,
      title: `Film ${i + 1}`,
      streamUrl: `${nobody}/movie/demo/demo/${i + 1}.mp4`,
    }))
    insertMovies(connection, films)
    const shows = titles('series').map((show, i) => ({ ...show, providerSeriesId: `${i + 1}`, name: `Show ${i + 1}` }))
    insertSeries(connection, shows)
  })
}

if (import.meta.main) {
  tellMistakes()
  const { values } = parseArgs({ options: { channels: { type: 'string', default: '5000' } } })
  const count = numberOf('--channels', values.channels)
  const folder = join(takeProgramFolder(), 'documents')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const connection = await openConnection(join(folder, 'qorvane.sqlite'), 'write')
  seedChannels(connection, count, { provider: 'http://127.0.0.1:8899' })
  connection.close()
  console.log(`${count} channels are in ${folder}`)
}
