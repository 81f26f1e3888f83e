import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { seedChannels } from '../../tools/seed.ts'
import { valueOr } from '../core/state/async.ts'
import { Container, provider } from '../core/state/container.ts'
import { ChannelDao } from '../database/channel_dao.ts'
import { TableChanges, WritePlace } from '../host/database/write_place.ts'
import { Peer } from './calls/peer.ts'
import { wirePair } from './calls/fixture_wires.ts'
import type { Platform } from './contracts.ts'
import { openWorkerDatabase } from './node/local_database.ts'
import { appDatabase, fromDatabase } from './services.ts'

test('a list that nobody uses costs no query; its next user has the old rows at once, then what changed', async () => {
  const [near, far] = wirePair()
  new Peer(far, { writePlace: new WritePlace(), tableChanges: new TableChanges() })
  const { writePlace, tableChanges } = new Peer(near).services<Platform>()
  const path = join(await mkdtemp(join(tmpdir(), 'qorvane-services-')), 'qorvane.sqlite')
  const db = await openWorkerDatabase(path, writePlace, tableChanges)
  const playlistId = await db.transaction(({ connection }) => seedChannels(connection, 300))
  const c = new Container().override(appDatabase, () => db)
  const list = provider('list', (ref) =>
    fromDatabase(ref, ({ channels }) => channels.listVisibleChannels, [playlistId]),
  )
  const first = provider('first', (ref) => valueOr(ref.watch(list), [])[0])
  const count = provider('count', (ref) => fromDatabase(ref, ({ channels }) => channels.countChannels, [playlistId]))
  const query = vi.spyOn(ChannelDao.prototype, 'listVisibleChannels')
  const removeOne = () =>
    db.transaction(({ connection }) => connection.run('DELETE FROM channels WHERE id = (SELECT max(id) FROM channels)'))

  c.listen(count, () => {})
  const leave = c.listen(first, () => {})
  await expect.poll(() => [valueOr(c.read(list), []).length, valueOr(c.read(count), 0)]).toEqual([300, 300])
  const channel = c.read(first)
  leave()
  await removeOne()
  await expect.poll(() => query.mock.calls.length).toBe(2) // used again within seconds, so the list is still live

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6000 })
  await removeOne()
  await expect.poll(() => valueOr(c.read(count), 0)).toBe(298)
  expect(query).toHaveBeenCalledTimes(2)

  c.listen(first, () => {})
  expect(valueOr(c.read(list), [])).toHaveLength(299)
  await expect.poll(() => valueOr(c.read(list), []).length).toBe(298)
  expect(c.read(first)).toBe(channel)
  expect(query).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
  db.close()
})
