import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider } from '../../tools/provider/provider.ts'
import { applyEpgRefreshInterval } from '../features/epg/application/epg_workmanager.ts'
import { AccessObjects } from '../database/access_objects.ts'
import { openConnection } from '../platform/node/open_database.ts'
import { BackgroundWork } from './background_work.ts'
import { startHost } from './host.ts'
import { PreferencesFile } from './preferences.ts'

let home: string
beforeEach(async () => void (home = await mkdtemp(join(tmpdir(), 'qorvane-work-'))))
afterEach(() => rm(home, { recursive: true }))

test('a periodic task runs when it is due, also across restarts', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const start = Date.now()
  const runs: string[] = []
  let hasNetwork = true
  /** As after a restart, so many hours later. */
  const startScheduler = (hours: number) => {
    vi.setSystemTime(start + hours * 3_600_000)
    const run = async (taskName: string) => void runs.push(`${taskName} at ${hours} h`)
    return new BackgroundWork(new PreferencesFile(join(home, 'preferences.json')), run, () => hasNetwork)
  }
  await applyEpgRefreshInterval(startScheduler(0), 'h12')
  for (const hours of [0, 11, 12, 13]) await startScheduler(hours).runDue()
  expect(runs).toEqual(['qorvane.epgRefresh at 12 h'])

  // Another interval counts from the last run.
  await applyEpgRefreshInterval(startScheduler(14), 'h6')
  for (const hours of [17, 18]) await startScheduler(hours).runDue()
  expect(runs.splice(0)).toHaveLength(2)

  hasNetwork = false
  await startScheduler(40).runDue()
  expect(runs).toEqual([])
  hasNetwork = true
  await startScheduler(41).runDue()
  expect(runs.splice(0)).toHaveLength(1)

  await applyEpgRefreshInterval(startScheduler(42), 'off')
  await startScheduler(100).runDue()
  expect(runs).toEqual([])
})

test('the guide refresh runs in a worker of its own', async () => {
  const provider = await startProvider({ channels: 20 })
  await mkdir(join(home, 'documents'))
  const connection = await openConnection(join(home, 'documents', 'qorvane.sqlite'), 'write')
  const { playlists, epgChannels } = new AccessObjects(connection)
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
  const id = playlists.insertPlaylist({ ...playlist, epgUrl: provider.guideAddress })

  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  const scheduler = host.services.backgroundWork as BackgroundWork
  const work = { uniqueName: 'now', taskName: 'qorvane.epgRefresh', frequencySeconds: 0, needsNetwork: false }
  await scheduler.registerPeriodicWork(work)
  await scheduler.runDue()
  expect(playlists.findPlaylistRow(id)).toMatchObject({ activeEpgRevision: 1, epgRefreshStartedAt: null })
  expect(epgChannels.hasChannels(id, 1)).toBe(true)
  connection.close()
  await Promise.all([host.close(), provider.close()])
})
