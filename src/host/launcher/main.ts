/** Owns window and host. The start script runs it; tests give it another host program as argument. */
import { mkdirSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { findChromium } from '../../../tools/system_packages.mjs'
import { DiskRoom, neededToStart } from '../../platform/node/disk_room.ts'
import { programFolder } from '../program_folder.ts'
import type { HostWork } from '../host.ts'
import { serveFolder } from './instance.ts'
import { emptyProfile, showWindow } from './window.ts'

const { env } = process
const home = programFolder()
const program = process.argv[2] ?? fileURLToPath(new URL('../main.ts', import.meta.url))
const port = env.QORVANE_PORT ? Number(env.QORVANE_PORT) : undefined
if (Number.isNaN(port)) throw new Error(`QORVANE_PORT is not a number: ${env.QORVANE_PORT}`)

// Whoever reads our output may leave early, as "npm start | grep -m1 http" does.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const stopping = new AbortController()
const stop = () => stopping.abort()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop)
// Somebody has killed the start script.
process.on('disconnect', stop)

const address = Promise.withResolvers<string>()
let isTold = false
function tellAddress(url: string) {
  if (!isTold) process.stdout.write(`Qorvane is ready: ${url}\n`)
  isTold = true
  address.resolve(url)
}

mkdirSync(home, { recursive: true, mode: 0o700 })
if (!new DiskRoom(home).makeRoom(neededToStart)) emptyProfile(home)
const closing = new AbortController()
const isClosed = () => closing.signal.aborted
let work: HostWork = { hasRecordings: false, hasPage: false }
const options = { home, program, port, onClosed: close, onWork: takeWork, windowClosed: closing.signal }
const tasks = [serveFolder(options, tellAddress, stopping.signal).finally(stop)]
const chromium = findChromium()
if (chromium && isWindowWanted()) {
  const device = env.QORVANE_DEVICE === 'phone' ? 'phone' : 'television'
  const isHeadless = env.QORVANE_WINDOW === 'headless'
  const isFull = env.QORVANE_WINDOW === 'full'
  const signal = AbortSignal.any([stopping.signal, closing.signal])
  const options = { chromium, home, device, isHeadless, isFull } as const
  tasks.push(keepWindow((onBegun) => showWindow(options, address.promise, signal, onBegun)).then(close))
}
for (const task of tasks) task.catch(stop)
for (const result of await Promise.allSettled(tasks)) {
  if (result.status === 'fulfilled') continue
  process.stderr.write(`${result.reason instanceof Error ? result.reason.message : result.reason}\n`)
  process.exitCode = 1
}
process.exit()

/** A Chromium that crashes, or is killed because memory runs out, is no window that the user has closed. */
async function keepWindow(show: (onBegun: () => void) => Promise<void>) {
  for (let hasBegun = false; ; hasBegun = false) {
    try {
      return await show(() => (hasBegun = true))
    } catch (error) {
      // One that can't even start won't the next time either.
      if (!hasBegun && !work.hasRecordings) throw error
      process.stderr.write(`${String(error)}\n`)
      if (!hasBegun) return
    }
  }
}

/** Ends the window, and the program with it unless that has something to record. */
function close() {
  if (isClosed()) return
  closing.abort()
  if (!work.hasRecordings) return stop()
  process.stdout.write(
    'Qorvane goes on without its window, for its recordings. "npm start" opens the window again, Ctrl-C ends the program.\n',
  )
}

function takeWork(current: HostWork) {
  work = current
  if (isClosed() && !work.hasRecordings && !work.hasPage) stop()
}

function isWindowWanted() {
  if (env.QORVANE_WINDOW) return env.QORVANE_WINDOW !== 'none'
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
