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

/** A program that ends within this time with an error counts as not started. */
const startMs = 1000
const recording = /^file:\/\/(.*\brecordings\/\d+\.ts)$/

/** How long a player that is told to end may clean up before it is killed. */
const farewellMs = 3000

/** How long the file with a stream's address is kept. By then even the slowest player has read it. */
const listMs = 60_000
const listName = /^stream.*\.m3u$/

/** Another program that plays one of our streams, also when our own program has ended. */
interface StartedPlayer {
  /** The number of the process, and of the group of all that it starts. */
  readonly pid: number
  /** When the process started. Another process may have got the same number since. */
  readonly startedAt: string | null
  readonly stream: Pick<ForeignStream, 'address' | 'headers' | 'connectionLimit'>
}

/**
 * Starts other programs of this machine with a stream. They get a list of arguments, so no shell reads what a playlist
 * says. Everybody on this machine can read arguments, and addresses hold logins: so the address stands in a file that
 * only the user can read.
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
    // Launches run one after another, since each may have to end the program before it.
    const isNewest = this.#launches.start()
    const launched = this.#launched.then(() => this.#launch(player, stream, isNewest))
    this.#launched = launched.catch(() => {}) // the caller hears of the failure
    return launched
  }

  async #launch(player: ExternalPlayer, stream: ForeignStream, isNewest: () => boolean) {
    // Looks for the program before any stream is ended for it.
    if (!findProgram(commandFor(player, stream)[0])) return 'notInstalled'
    const address = isNewest() ? await this.#addressOf(stream) : null
    // The user has started another stream meanwhile.
    if (!isNewest()) return 'started'
    if (address === null) return 'failed'
    const [program, ...args] = commandFor(player, { ...stream, address })
    // `detached` gives the program a process group of its own, which outlives ours.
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

  /** Finds the players that an earlier run of our program has started and that still play. */
  async #knowAgain() {
    for (const name of await readdir(this.#home)) if (listName.test(name)) this.#forget(join(this.#home, name))
    for (const player of (await this.#kept.read()) ?? []) {
      if (player.startedAt !== null && player.startedAt === (await startOf(player.pid))) this.#count(player)
    }
  }

  /** Counts the player's stream as ours until the player has ended, as the provider does. */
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
    // Counting fails where recordings have taken the last connection. Then the player has to end.
    this.#connections
      .use(address, headers, closing.signal, { program: { connectionLimit, end } })
      .open(async () => {})
      .catch(end)
  }

  #keep(running: readonly StartedPlayer[]) {
    this.#running = running
    this.#kept.write(running.length > 0 ? [...running] : null)
  }

  /**
   * The path of a recording, or of a list with the stream's address. Null for what another program may not open, and
   * where recordings need all connections.
   */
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
    // Each launch has a file of its own: a player that is still starting hasn't read its list yet.
    const path = join(this.#home, `stream_${randomUUID()}.m3u`)
    // Removes control characters: what follows a line break could be read as an option for the player.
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
 * Waits until no process of the player's group is left. Some programs only start the player, and end before it does.
 * Others hand the stream to a player that runs already: that one isn't ours, and nothing is left to wait for.
 */
async function untilGone(player: StartedPlayer) {
  while (signalAll(player, 0)) await wait(500, undefined, { ref: false })
}

/** Sends a signal to the program and all that it has started. False when none of these processes is left. */
function signalAll({ pid }: StartedPlayer, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-pid, signal)
  } catch {
    return false
  }
}

/**
 * When the process started, by the system's own count. Null where the system doesn't tell, or the process has ended.
 */
async function startOf(pid: number): Promise<string | null> {
  const told = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  // The program's name comes first, in brackets, and may itself hold spaces and brackets.
  return told.slice(told.lastIndexOf(')') + 2).split(' ')[19] ?? null
}

/** The command that starts the player. What the player can't take, such as further headers, is left out. */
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
