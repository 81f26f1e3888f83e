import { spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { AppLogger } from '../core/log/logger.ts'
import { isPlayableStreamAddress } from '../core/network/allowed_addresses.ts'
import type { ExternalPlayer, ExternalPlayersService, ForeignStream } from '../platform/contracts.ts'
import type { ProviderConnections } from './media/provider_connections.ts'
import { replaceFile } from './replace_file.ts'

/** One that ends sooner with an error never started. */
const startMs = 1000
const recording = /^file:\/\/(.*\brecordings\/\d+\.ts)$/

/** By then the slowest player has read its list. */
const listMs = 60_000

/**
 * Gives streams to other programs of this machine, by argument list: no shell reads what a playlist says. Everybody on this
 * machine can read such a list, and addresses hold logins: so the address stands in a file that only the user can read.
 */
export class ExternalPlayers implements ExternalPlayersService {
  readonly #connections: ProviderConnections
  readonly #locateFile: (path: string) => Promise<string>
  readonly #listPath: string
  #forgetting: NodeJS.Timeout | undefined

  constructor(connections: ProviderConnections, locateFile: (path: string) => Promise<string>, home: string) {
    this.#connections = connections
    this.#locateFile = locateFile
    this.#listPath = join(home, 'stream.m3u')
  }

  async launch(player: ExternalPlayer, stream: ForeignStream) {
    const address = await this.#addressOf(stream)
    if (address === null) return 'failed'
    const [program, ...args] = commandFor(player, { ...stream, address })
    // It outlives ours.
    const started = spawn(program, args, { stdio: 'ignore', detached: true })
    started.unref()
    const closing = new AbortController()
    started.once('exit', () => closing.abort())
    const error = await Promise.race([
      new Promise<Error>((resolve) => started.once('error', resolve)),
      new Promise<Error | null>((resolve) =>
        started.once('exit', (code) => resolve(code === 0 ? null : new Error(`it ended with ${code}`))),
      ),
      wait(startMs, null),
    ])
    if (!error) {
      if (isPlayableStreamAddress(stream.address)) this.#count(stream, closing.signal)
      return 'started'
    }
    AppLogger.warn(`external player ${player} did not launch: ${error.message}`)
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'notInstalled' : 'failed'
  }

  /** To its provider it is one of our streams, and may be for some seconds after its end. */
  #count({ address, headers }: ForeignStream, closed: AbortSignal) {
    const note = this.#connections.use(address, headers, closed).open(async () => {})
    note.catch(() => {}) // a recording goes first, here too
  }

  /** None for what may not be handed on. */
  async #addressOf(stream: ForeignStream): Promise<string | null> {
    const [, path] = recording.exec(stream.address) ?? []
    if (path !== undefined) return this.#locateFile(path).catch(() => null)
    if (!isPlayableStreamAddress(stream.address)) return null
    await this.#connections.untilRoom(stream)
    return this.#writeList(stream).catch((error: unknown) => {
      AppLogger.warn('the list for an external player could not be written', error)
      return null
    })
  }

  async #writeList({ address, title }: ForeignStream): Promise<string> {
    clearTimeout(this.#forgetting)
    // A line more could be an option of the player.
    const lines = ['#EXTM3U', `#EXTINF:-1,${title}`, address].map((line) => line.replaceAll(/[\r\n]/g, ''))
    await replaceFile(this.#listPath, `${lines.join('\n')}\n`)
    this.#forgetting = setTimeout(() => {
      rm(this.#listPath, { force: true }).catch(() => {}) // the next one takes its place
    }, listMs).unref()
    return this.#listPath
  }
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
