import { expect, onTestFinished, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { playerRouteArgs } from '../../locations.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { findContent } from './content_lookup.ts'
import { fixturePlayer } from './fixture_player.ts'

test('after a move to another server the archive is asked in the time zone of the new one', async () => {
  configureLogger({ print: () => {} })
  const { c, db, ...tv } = await fixturePlayer()
  onTestFinished(() => tv[Symbol.asyncDispose]())
  const findServerTimeZone = async (id: number) => (await db.playlists.findPlaylistRow(id))!.host
  c.override(playlistWork, () => ({ findServerTimeZone }) as never)
  await db.transaction(({ connection }) =>
    connection.exec(`
      UPDATE channels SET tv_archive = 1 WHERE id = 1;
      INSERT INTO epg_channels (id, playlist_id, provider_channel_id, revision) VALUES (1, 1, 'news', 0);
      INSERT INTO epg_programs (id, playlist_id, epg_channel_id, provider_channel_id, start, stop, title, revision)
        VALUES (1, 1, 1, 'news', 0, 3600, 'Film', 0)`),
  )
  const match = { location: '', params: {}, query: new URLSearchParams() }
  const args = { ...playerRouteArgs(match), playlistId: 1, itemId: 1, catchupProgrammeId: 1 }
  for (const host of ['http://london.test', 'http://athens.test']) {
    await db.playlists.updatePlaylist(1, { kind: 'xtream', host, username: 'ann', password: 'secret' })
    await expect.poll(() => findContent(c, args, AbortSignal.timeout(5000))).toMatchObject({ serverTimeZone: host })
  }
})
