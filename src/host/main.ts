/** The host process. The start script gives it key and port over IPC, and it ends when that channel does. */
import { fileURLToPath } from 'node:url'
import { AppLogger, configureLogger, logThreshold } from '../core/log/logger.ts'
import { startHost, type Host, type HostWork } from './host.ts'

/** `end` when the user ends the program; without it, another launcher may start the host again. */
export type FromLauncher = { type: 'start'; key: string; port: number } | { type: 'end' }
export type ToLauncher =
  | { type: 'ready'; port: number }
  | { type: 'failed'; message: string }
  | { type: 'close' }
  | { type: 'work'; work: HostWork }

configureLogger({ threshold: logThreshold(process.env.QORVANE_LOG) })
// Whoever reads our output may leave early, as "npm start | grep -m1 http" does.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

// Node would print it as it is, with whatever login a provider has put in it.
process.on('uncaughtException', (error) => {
  AppLogger.error('the host has died', error)
  process.exit(1)
})

const answer = (message: ToLauncher) => process.send!(message)

let host: Host | undefined
process.on('disconnect', () => process.exit())
process.on('message', (message: FromLauncher) => {
  if (message.type === 'end') return host?.tellEnd()
  startHost({
    home: process.env.QORVANE_HOME!,
    key: message.key,
    port: message.port,
    pageFolder: fileURLToPath(new URL('../../dist', import.meta.url)),
    restart: () => process.exit(),
    closeProgram: () => answer({ type: 'close' }),
    workChanged: (work) => answer({ type: 'work', work }),
  }).then(
    (started) => {
      host = started
      answer({ type: 'ready', port: started.port })
    },
    (error: Error) => {
      AppLogger.error('the host could not start', error)
      answer({ type: 'failed', message: error.message })
    },
  )
})
