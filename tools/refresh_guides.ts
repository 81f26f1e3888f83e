/**
 * Runs the periodic guide refresh once, now, and prints what it does. It asks for guides that are due, as the settings
 * say. The program must not run on the same folder: one host writes its files.
 */
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { epgRefreshTask } from '../src/features/epg/application/epg_schedule.ts'
import { startHost } from '../src/host/host.ts'
import { ProcessLock } from '../src/host/launcher/process_lock.ts'
import { programFolder } from '../src/host/program_folder.ts'

process.env.QORVANE_LOG ??= 'debug'
const home = programFolder()
mkdirSync(home, { recursive: true, mode: 0o700 })
const lock = new ProcessLock(join(home, 'instance.lock'))
if (!lock.tryTake()) {
  console.error(`Qorvane is running on ${home}: close it first, or set QORVANE_HOME to another folder.`)
  process.exit(1)
}
const host = await startHost({ home, port: 0, key: crypto.randomUUID(), pageFolder: home })
const worker = host.startWorker(new URL('../src/host/workers/background.ts', import.meta.url), {
  taskName: epgRefreshTask,
})
await once(worker, 'exit')
process.exit()
