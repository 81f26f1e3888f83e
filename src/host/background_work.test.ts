import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider } from '../../tools/provider/provider.ts'
import { insertChannels } from '../database/fixture_rows.ts'
import { applyEpgRefreshInterval } from '../features/epg/application/epg_schedule.ts'
import type { Platform } from '../platform/contracts.ts'
import { openWorkerDatabase } from '../platform/node/local_database.ts'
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
  /** Starts a scheduler as a restart of the program would, this many hours after the test's start. */
  const startScheduler = (hours: number) => {
    vi.setSystemTime(start + hours * 3_600_000)
    const run = async (taskName: string) => void runs.push(`${taskName} at ${hours} h`)
    return new BackgroundWork(new PreferencesFile(join(home, 'preferences.json')), run, () => hasNetwork)
  }
  await applyEpgRefreshInterval(startScheduler(0), 'h12')
  for (const hours of [0, 11, 12, 13]) await startScheduler(hours).runDue()
  expect(runs).toEqual(['qorvane.epgRefresh at 12 h'])

  // A changed interval counts from the task's last run, not from the change.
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

test('the guide refresh runs in a worker of its own, and lists elsewhere follow it', async () => {
  const provider = await startProvider({ channels: 20 })
  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  const { writePlace, tableChanges, backgroundWork } = host.services as unknown as Platform
  const database = await openWorkerDatabase(join(home, 'documents', 'qorvane.sqlite'), writePlace, tableChanges)
  const now = new Date()
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now }
  const id = await database.playlists.insertPlaylist({ ...playlist, epgUrl: provider.guideAddress })
  const channel = { playlistId: id, providerStreamId: '1.fr', name: 'One', streamUrl: 'http://host/1' }
  await database.transaction(({ connection }) => insertChannels(connection, [channel]))
  const counts: number[] = []
  database.epgProgrammes.countProgrammes.watch(
    [id],
    (count) => counts.push(count),
    (error) => expect.fail(String(error)),
  )
  await vi.waitUntil(() => counts.length > 0)

  const work = { uniqueName: 'now', taskName: 'qorvane.epgRefresh', frequencySeconds: 0, needsNetwork: false }
  await backgroundWork.registerPeriodicWork(work)
  await (backgroundWork as BackgroundWork).runDue()
  await vi.waitUntil(() => counts.at(-1)! > 0)
  // The list goes from none to all programmes at once, and never shows a part of a guide.
  expect(new Set(counts)).toEqual(new Set([0, await database.epgProgrammes.countProgrammes(id)]))
  database.close()
  await Promise.all([host.close(), provider.close()])
})
