/**
 * Fills the program's database with channels for trying things: `npm run seed -- --channels 50000`. They stand in a
 * playlist "Sample"; a second run replaces them.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { AccessObjects } from '../src/database/access_objects.ts'
import type { Connection } from '../src/database/connection.ts'
import { programFolder } from '../src/host/program_folder.ts'
import { openConnection } from '../src/platform/node/open_database.ts'

const words = 'News Sport Cinema Kids Music Nature History Science Travel Food Comedy Drama Action Classic'.split(' ')
const lands = ['UK', 'FR', 'ES', 'DE', 'IT', 'MA', 'EG', 'US']

/** Adds the playlist with that many channels, spread over its categories. Gives the playlist's id. */
export function seedChannels(connection: Connection, count: number, categoryCount = words.length): number {
  const db = new AccessObjects(connection)
  return connection.transaction(() => {
    connection.run("DELETE FROM playlists WHERE name = 'Sample'")
    const now = new Date()
    const playlistId = db.playlists.insertPlaylist({
      name: 'Sample',
      kind: 'm3u_url',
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
    db.channels.insertChannels(
      Array.from({ length: count }, (_, i) => ({
        playlistId,
        categoryId: categoryIds[i % categoryIds.length]!,
        providerStreamId: `sample.${i}`,
        name: `${lands[i % lands.length]} | ${words[i % words.length]} ${i + 1} HD`,
        logoUrl: `http://127.0.0.1:8899/logo/${i}.png`,
        streamUrl: `http://127.0.0.1:8899/live/demo/demo/${i}.ts`,
        sortOrder: i,
      })),
    )
    return playlistId
  })
}

if (import.meta.main) {
  const { values } = parseArgs({ options: { channels: { type: 'string', default: '5000' } } })
  const folder = join(programFolder(), 'documents')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const connection = await openConnection(join(folder, 'qorvane.sqlite'), 'write')
  seedChannels(connection, Number(values.channels))
  connection.close()
  console.log(`${values.channels} channels are in ${folder}`)
}
