/**
 * Runs the periodic guide refresh once, now, and prints what it does. It asks for guides that are due, as the settings
 * say. The program must not run on the same folder meanwhile, since only one host may write its files.
 */
import { once } from 'node:events'
import { epgRefreshTask } from '../src/features/epg/application/epg_schedule.ts'
import { startHost } from '../src/host/host.ts'
import { tellMistakes } from './by_hand.ts'
import { takeProgramFolder } from './taken_folder.ts'

tellMistakes()
process.env.QORVANE_LOG ??= 'debug'
const home = takeProgramFolder()
const host = await startHost({ home, port: 0, key: crypto.randomUUID(), pageFolder: home })
const worker = host.startWorker(new URL('../src/host/workers/background.ts', import.meta.url), {
  taskName: epgRefreshTask,
})
await once(worker, 'exit')
process.exit()
