/** The host process. The launcher sends it key and port over IPC, and it ends when that channel closes. */
import { fileURLToPath } from 'node:url'
import { AppLogger, configureLogger, logThreshold } from '../core/log/logger.ts'
import { startHost, type Host, type HostWork } from './host.ts'

/**
 * `closed`: the user has closed the window, and the program goes on. `end`: the user ends the program, and the page
 * says so. Without an `end` the page waits, since another launcher may start the host again.
 */
export type FromLauncher = { type: 'start'; key: string; port: number } | { type: 'closed' } | { type: 'end' }
export type ToLauncher =
  | { type: 'ready'; port: number }
  | { type: 'failed'; message: string }
  | { type: 'close' }
  | { type: 'work'; work: HostWork }

configureLogger({ threshold: logThreshold(process.env.QORVANE_LOG) })
// Ignores errors of our output. Its reader may leave early, as "npm start | grep -m1 http" does.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

// Node would print the error as it is, with any login in it. Our log masks logins.
process.on('uncaughtException', (error) => {
  AppLogger.error('the host has died', error)
  end(1)
})

const answer = (message: ToLauncher) => process.connected && process.send!(message)

/** How long closing may take. The launcher waits longer, and a receiver that doesn't answer gets less. */
const farewellMs = 8000
let host: Host | undefined
let isWindowClosed = false
let isEnding = false

/** Closes the host before the process exits. Otherwise a receiver would play on, and keep the account's connection. */
function end(exitCode = 0) {
  if (isEnding) return
  isEnding = true
  const exit = () => process.exit(exitCode)
  setTimeout(exit, farewellMs)
  if (host) host.close(exitCode > 0).then(exit, exit)
  else exit()
}

process.on('disconnect', () => end())
// The machine is shutting down.
process.on('SIGTERM', () => end())
process.on('message', (message: FromLauncher) => {
  if (message.type === 'end') return host?.tellEnd()
  if (message.type === 'closed') return void (isWindowClosed = true)
  startHost({
    home: process.env.QORVANE_HOME!,
    key: message.key,
    port: message.port,
    pageFolder: fileURLToPath(new URL('../../dist', import.meta.url)),
    restart: () => end(),
    closeProgram: () => answer({ type: 'close' }),
    isWindowClosed: () => isWindowClosed,
    workChanged: (work) => answer({ type: 'work', work }),
  }).then(
    (started) => {
      host = started
      answer({ type: 'ready', port: started.port })
    },
    (error: NodeJS.ErrnoException) => {
      const isTaken = error.code === 'EADDRINUSE'
      if (!isTaken) AppLogger.error('the host could not start', error)
      const reason = isTaken ? `port ${message.port} is taken by another program` : error.message
      answer({ type: 'failed', message: reason })
    },
  )
})
