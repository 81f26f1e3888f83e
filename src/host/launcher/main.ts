/**
 * The launcher, which owns the window and the host. The start script runs it; tests give it another host program as
 * argument.
 */
import { fileURLToPath } from 'node:url'
import { portOf, tellMistakes } from '../../../tools/by_hand.ts'
import { findBrowsers } from '../../../tools/system_packages.mjs'
import { pause } from '../../core/pause.ts'
import { DiskRoom, neededToStart } from '../../platform/node/disk_room.ts'
import { makeProgramFolder } from '../program_folder.ts'
import type { HostWork } from '../host.ts'
import { serveFolder } from './instance.ts'
import { emptyProfile, showWindow } from './window.ts'

tellMistakes()
const { env } = process
const program = process.argv[2] ?? fileURLToPath(new URL('../main.ts', import.meta.url))
const port = env.QORVANE_PORT ? portOf('QORVANE_PORT', env.QORVANE_PORT) : undefined

// Ignores errors of our output. Its reader may leave early, as "npm start | grep -m1 http" does.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const stopping = new AbortController()
const stop = () => stopping.abort()
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop)
// When a terminal is closed, Windows ends all programs that run in it.
const outlivesTerminal = process.platform !== 'win32'
process.on('SIGHUP', () => (outlivesTerminal ? close() : stop()))
// Somebody has killed the start script.
process.on('disconnect', stop)

const address = Promise.withResolvers<string>()
let isTold = false
function tellAddress(url: string) {
  if (!isTold) process.stdout.write(`Qorvane is ready: ${url}\n`)
  isTold = true
  address.resolve(url)
}

const home = makeProgramFolder()
if (!new DiskRoom(home).makeRoom(neededToStart)) emptyProfile(home)
const closing = new AbortController()
const isClosed = () => closing.signal.aborted
let work: HostWork = { hasRecordings: false, hasPage: false }
/**
 * How long the program goes on after its last page has gone, once its own window is closed. The page may only be
 * reloading, or show an error and wait for OK.
 */
const returnsWithinMs = 60_000
let pageLeftAt = -Infinity
let ending: NodeJS.Timeout | undefined
const steadyMs = 10_000
const crashesBeforeGivingUp = 5
const build = env.QORVANE_BUILD
const options = { home, program, port, build, onClosed: close, onWork: takeWork, windowClosed: closing.signal }
const tasks = [serveFolder(options, tellAddress, stopping.signal).finally(stop)]
const browsers = findBrowsers()
if (browsers.length > 0 && isWindowWanted()) {
  const device = env.QORVANE_DEVICE === 'phone' ? 'phone' : 'television'
  const isHeadless = env.QORVANE_WINDOW === 'headless'
  const isFull = env.QORVANE_WINDOW === 'full'
  const signal = AbortSignal.any([stopping.signal, closing.signal])
  const options = { home, device, isHeadless, isFull } as const
  tasks.push(
    keepWindow(signal, (chromium, onBegun) => showWindow({ ...options, chromium }, address.promise, signal, onBegun)),
  )
}
for (const task of tasks) task.catch(stop)
for (const result of await Promise.allSettled(tasks)) {
  if (result.status === 'fulfilled') continue
  process.stderr.write(`${result.reason instanceof Error ? result.reason.message : result.reason}\n`)
  process.exitCode = 1
}
process.exit()

/**
 * Shows the window until the user closes it. A Chromium that crashes, or is killed because memory runs out, is started
 * again. Where no browser can show the page, the program goes on without a window.
 */
async function keepWindow(signal: AbortSignal, show: (chromium: string, onBegun: () => void) => Promise<void>) {
  for (const chromium of browsers) {
    for (let crashes = 0; ;) {
      let hasBegun = false
      const startedAt = performance.now()
      try {
        await show(chromium, () => (hasBegun = true))
        return close()
      } catch (error) {
        process.stderr.write(`${chromium}: ${error instanceof Error ? error.message : String(error)}\n`)
      }
      crashes = performance.now() - startedAt > steadyMs ? 1 : crashes + 1
      // A browser that can't even start won't start the next time either.
      if (!hasBegun || crashes === crashesBeforeGivingUp) break
      await pause(500 * 2 ** (crashes - 1), signal)
    }
  }
  const tell = (url: string) =>
    process.stdout.write(
      `Qorvane goes on without its window, which no browser here can show. Open it in yours: ${url}\n`,
    )
  address.promise.then(tell, () => {}) // never fails
}

/** Ends the window, and the program with it unless that has something to record. */
function close() {
  if (isClosed()) return
  closing.abort()
  if (!work.hasRecordings) return stop()
  const terminal = outlivesTerminal ? 'You may close this terminal.' : 'Leave this terminal open.'
  process.stdout.write(
    `Qorvane goes on without its window, for its recordings. ${terminal} "npm start" opens the window again, Ctrl-C ends the program.\n`,
  )
}

function takeWork(current: HostWork) {
  if (work.hasPage && !current.hasPage) pageLeftAt = performance.now()
  work = current
  clearTimeout(ending)
  if (!isClosed() || work.hasRecordings || work.hasPage) return
  ending = setTimeout(stop, Math.max(0, pageLeftAt + returnsWithinMs - performance.now()))
}

function isWindowWanted() {
  if (env.QORVANE_WINDOW) return env.QORVANE_WINDOW !== 'none'
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
