import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findProgram } from '../../tools/system_packages.mjs'
import { AppLogger } from '../core/log/logger.ts'
import { isPlayableStreamAddress } from '../core/network/allowed_addresses.ts'
import { NewestRun } from '../core/state/newest_run.ts'
import { within } from '../core/state/within.ts'
import type { ExternalPlayer, ExternalPlayersService, ForeignStream } from '../platform/contracts.ts'
import { KeptValue } from './kept_value.ts'
import type { ProviderConnections } from './media/provider_connections.ts'
import { replaceFile } from './replace_file.ts'

/** One that ends sooner with an error never started. */
const startMs = 1000
const recording = /^file:\/\/(.*\brecordings\/\d+\.ts)$/

/** A player that is told to end has cleaned up by then. */
const farewellMs = 3000

/** By then the slowest player has read its list. */
const listMs = 60_000
const listName = /^stream.*\.m3u$/

/** A program that has a stream. It outlives ours. */
interface StartedPlayer {
  /** Of the program and all that it starts. */
  readonly pid: number
  /** Tells it from another program that has got the same number since. */
  readonly startedAt: string | null
  readonly stream: Pick<ForeignStream, 'address' | 'headers' | 'connectionLimit'>
}

/**
 * Gives streams to other programs of this machine, by argument list: no shell reads what a playlist says. Everybody on this
 * machine can read such a list, and addresses hold logins: so the address stands in a file that only the user can read.
 */
export class ExternalPlayers implements ExternalPlayersService {
  readonly #connections: ProviderConnections
  readonly #locateFile: (path: string) => Promise<string>
  readonly #home: string
  readonly #kept: KeptValue<StartedPlayer[]>
  #running: readonly StartedPlayer[] = []
  readonly #launches = new NewestRun()
  #launched: Promise<unknown>

  constructor(connections: ProviderConnections, locateFile: (path: string) => Promise<string>, home: string) {
    this.#connections = connections
    this.#locateFile = locateFile
    this.#home = home
    this.#kept = new KeptValue(join(home, 'external_players.json'))
    this.#launched = this.#knowAgain()
  }

  async launch(player: ExternalPlayer, stream: ForeignStream) {
    // One after another: each makes room for the next.
    const isNewest = this.#launches.start()
    const launched = this.#launched.then(() => this.#launch(player, stream, isNewest))
    this.#launched = launched.catch(() => {}) // told to who has asked for it
    return launched
  }

  async #launch(player: ExternalPlayer, stream: ForeignStream, isNewest: () => boolean) {
    // Nothing ends for a program that isn't there.
    if (!findProgram(commandFor(player, stream)[0])) return 'notInstalled'
    const address = isNewest() ? await this.#addressOf(stream) : null
    // Another one is wanted by now.
    if (!isNewest()) return 'started'
    if (address === null) return 'failed'
    const [program, ...args] = commandFor(player, { ...stream, address })
    // A group of its own, which outlives ours.
    const started = spawn(program, args, { stdio: 'ignore', detached: true })
    started.unref()
    const failing = new Promise<Error | null>((resolve) => {
      started.once('error', resolve)
      started.once('exit', (code) => resolve(code === 0 ? null : new Error(`it ended with ${code}`)))
    })
    const error = await within(startMs, failing)
    if (!error) {
      const { pid } = started
      if (isPlayableStreamAddress(stream.address)) this.#count({ pid: pid!, startedAt: await startOf(pid!), stream })
      await this.#kept.written
      return 'started'
    }
    AppLogger.warn(`external player ${player} did not launch: ${error.message}`)
    return 'failed'
  }

  /** An earlier run of the program may have started some. */
  async #knowAgain() {
    for (const name of await readdir(this.#home)) if (listName.test(name)) this.#forget(join(this.#home, name))
    for (const player of (await this.#kept.read()) ?? []) {
      if (player.startedAt !== null && player.startedAt === (await startOf(player.pid))) this.#count(player)
    }
  }

  /** To its provider it is one of our streams, and may be for some seconds after its end. */
  #count(player: StartedPlayer) {
    const { address, headers, connectionLimit } = player.stream
    const closing = new AbortController()
    const ended = untilGone(player).then(() => {
      closing.abort()
      this.#keep(this.#running.filter((other) => other !== player))
    })
    const end = async () => {
      for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
        if (closing.signal.aborted) return
        signalAll(player, signal)
        await within(farewellMs, ended)
      }
    }
    this.#keep([...this.#running, player])
    // A recording goes first, here too.
    this.#connections
      .use(address, headers, closing.signal, { program: { connectionLimit, end } })
      .open(async () => {})
      .catch(end)
  }

  #keep(running: readonly StartedPlayer[]) {
    this.#running = running
    this.#kept.write(running.length > 0 ? [...running] : null)
  }

  /** None for what may not be handed on. */
  async #addressOf(stream: ForeignStream): Promise<string | null> {
    const [, path] = recording.exec(stream.address) ?? []
    if (path !== undefined) return this.#locateFile(path).catch(() => null)
    if (!isPlayableStreamAddress(stream.address)) return null
    if (!(await this.#connections.untilRoom(stream))) return null
    return this.#writeList(stream).catch((error: unknown) => {
      AppLogger.warn('the list for an external player could not be written', error)
      return null
    })
  }

  async #writeList({ address, title }: ForeignStream): Promise<string> {
    // A player that still starts reads its own.
    const path = join(this.#home, `stream_${randomUUID()}.m3u`)
    // A line more could be an option of the player.
    const lines = ['#EXTM3U', `#EXTINF:-1,${title}`, address].map((line) => line.replaceAll(/\p{Cc}/gu, ''))
    await replaceFile(path, `${lines.join('\n')}\n`)
    this.#forget(path)
    return path
  }

  #forget(list: string) {
    setTimeout(() => {
      rm(list, { force: true }).catch(() => {}) // the next run of the program tries again
    }, listMs).unref()
  }
}

/**
 * Some only start the player, and end before it. Others hand the stream to one that runs already, which isn't ours: of them
 * nothing is left.
 */
async function untilGone(player: StartedPlayer) {
  while (signalAll(player, 0)) await wait(500, undefined, { ref: false })
}

/** To the program and all that it has started. False when there is nobody left. */
function signalAll({ pid }: StartedPlayer, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/** None where the system doesn't tell, or the program has ended. */
async function startOf(pid: number): Promise<string | null> {
  const told = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  // Its name comes first, in brackets, and may hold anything.
  return told.slice(told.lastIndexOf(')') + 2).split(' ')[19] ?? null
}

/** What a program can't take, such as further headers, is left out. */
function commandFor(player: ExternalPlayer, stream: ForeignStream): [string, ...string[]] {
  const { address, title, startSeconds } = stream
  const header = (wanted: string) =>
    Object.entries(stream.headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? null
  const option = (name: string, value: string | null) => (value ? [`--${name}=${value}`] : [])
  switch (player) {
    case 'vlc':
      return [
        'vlc',
        ...option('http-user-agent', header('user-agent')),
        ...option('http-referrer', header('referer')),
        ...option('meta-title', title),
        ...option('start-time', startSeconds > 0 ? String(startSeconds) : null),
        '--',
        address,
      ]
    case 'systemChooser':
      return ['xdg-open', address]
  }
}
