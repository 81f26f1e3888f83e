import { chmod, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../tools/provider/provider.ts'
import { configureLogger } from '../core/log/logger.ts'
import { serveForTest } from '../platform/node/fixture_server.ts'
import { httpTransport } from '../platform/node/http_transport.ts'
import { ExternalPlayers } from './external_players.ts'
import { ProviderConnections } from './media/provider_connections.ts'

let folder: string
let players: ExternalPlayers
let connections: ProviderConnections
const lines: string[] = []

beforeEach(async () => {
  configureLogger({ print: (line) => lines.push(line) })
  folder = await mkdtemp(join(tmpdir(), 'qorvane-players-'))
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  connections = makeConnections()
  players = start()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const makeConnections = () =>
  new ProviderConnections(httpTransport, { resolveStreamHost: async (address) => ({ address, headers: {} }) })
const countOpen = (address: string) => connections.accountOf(address, {}).openStreams.length
const start = () => new ExternalPlayers(connections, async (path) => join(folder, path), folder)

/** Installs a program of this name, which notes its arguments. */
async function install(name: string, then = 'sleep 2') {
  await writeFile(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" > ${folder}/given\n${then}\n`)
  await chmod(join(folder, name), 0o755)
}
const given = () => readFile(join(folder, 'given'), 'utf8').then((text) => text.trimEnd().split('\n'))
const stream = {
  address: 'http://host/live/me/secret/1.ts',
  headers: { 'user-agent': 'Kodi', Referer: 'http://tv', 'X-Other': '1' },
  title: 'Été $(id)\n#EXTVLCOPT:sout=a',
  startSeconds: 0,
  connectionLimit: null,
}

test('a program gets what it can take along, and the address in a file that only the user can read', async () => {
  await install('vlc')
  expect(await players.launch('vlc', stream)).toBe('started')
  const list = (await given()).at(-1)!
  expect(await given()).toEqual([
    '--http-user-agent=Kodi',
    '--http-referrer=http://tv',
    '--meta-title=Été $(id)',
    '#EXTVLCOPT:sout=a',
    '--',
    list,
  ])
  expect(await readFile(list, 'utf8')).toBe(`#EXTM3U\n#EXTINF:-1,Été $(id)#EXTVLCOPT:sout=a\n${stream.address}\n`)
  expect((await stat(list)).mode & 0o777).toBe(0o600)
  await players.launch('vlc', {
    ...stream,
    headers: {},
    address: 'file://documents/recordings/12.ts',
    startSeconds: 90,
  })
  expect((await given()).slice(2)).toEqual(['--start-time=90', '--', join(folder, 'documents/recordings/12.ts')])
})

test('a program that starts slowly plays its own channel, whatever is opened meanwhile', async () => {
  await install('vlc', `sleep 1.5\nfor list; do :; done\ntail -n 1 "$list" >> ${folder}/played`)
  const address = (channel: number) => `http://host/live/me/secret/${channel}.ts`
  for (const channel of [1, 2]) await players.launch('vlc', { ...stream, address: address(channel) })
  const played = () => readFile(join(folder, 'played'), 'utf8').catch(() => '')
  await expect.poll(played).toBe(`${address(1)}\n${address(2)}\n`)
})

test('a program with a stream takes one of the account’s connections, and proves its login', async () => {
  const playing = join(folder, 'playing')
  await writeFile(playing, '')
  await install('vlc', `while [ -e ${playing} ]; do sleep 0.1; done`)
  const provider = await serveForTest((_, response) => response.writeHead(403).end())
  const address = `${provider.origin}/live/me/secret/1.ts`
  const open = () => connections.use(address, {}, new AbortController().signal).client({ url: address })
  await expect(open()).rejects.toMatchObject({ failure: { kind: 'auth' } })
  await players.launch('vlc', { ...stream, address })
  expect(countOpen(address)).toBe(1)
  await rm(playing)
  await expect.poll(() => countOpen(address)).toBe(0)
  await expect(open()).rejects.toMatchObject({ failure: { kind: 'concurrent', mayPass: true } })
})

/** Starts the sample player on an account for one connection, whose provider notices late that a stream has ended. */
async function watchOn(manner = '') {
  vi.stubEnv('PATH', `${fileURLToPath(new URL('../../tools/external_player', import.meta.url))}:${process.env.PATH}`)
  vi.stubEnv('PLAYER_MANNER', manner)
  const provider = await startProvider()
  onTestFinished(() => provider.close())
  provider.faults.set('lateEnd')
  const channel = (id: number) => `${provider.address}/live/demo/demo/${id}.ts`
  const launch = async (id: number) => players.launch('vlc', { ...stream, address: channel(id), connectionLimit: 1 })
  expect(await launch(1)).toBe('started')
  return { provider, channel, launch }
}

const asked = ({ requests }: SampleProvider) => requests.map(({ path, status }) => `${path.at(-4)} ${status}`)

test('the next channel takes the place of the first, here and in another program', async () => {
  const { provider, channel, launch } = await watchOn()
  await expect.poll(() => provider.openStreams).toBe(1)
  // As after a restart, the new objects find the player that the old ones have started.
  connections = makeConnections()
  players = start()
  // Of two launches at the same time, only the last one opens its stream.
  expect(await Promise.all([launch(2), launch(3)])).toEqual(['started', 'started'])
  await expect.poll(() => provider.openStreams).toBe(1)
  expect(asked(provider)).toEqual(['1 200', '3 200'])

  // Our own picture takes the connection from the program, and the program takes it back. A recording keeps it.
  const picture = new AbortController()
  await connections.use(channel(4), {}, picture.signal).client({ url: channel(4) })
  expect(countOpen(channel(4))).toBe(1)
  picture.abort()
  await launch(5)
  await expect.poll(() => provider.openStreams).toBe(1)
  const recording = new AbortController()
  const options = { recording: { maxConnections: 1 } }
  await connections.use(channel(6), {}, recording.signal, options).client({ url: channel(6) })
  expect(await launch(7)).toBe('failed')
  expect(countOpen(channel(6))).toBe(1)
  recording.abort()
})

test('a player that doesn’t end when it is told to is ended all the same', async () => {
  const { provider, launch } = await watchOn('clings')
  await launch(2)
  await expect.poll(() => asked(provider)).toEqual(['1 200', '2 200'])
})

test('what a program leaves running is ended too; one that hands the stream over leaves nothing', async () => {
  const launch = () => players.launch('systemChooser', { ...stream, connectionLimit: 1 })
  await install('xdg-open', 'sleep 60 &')
  await launch()
  expect(countOpen(stream.address)).toBe(1)
  await install('xdg-open', 'exit 0')
  await launch()
  await expect.poll(() => countOpen(stream.address)).toBe(0)
})

test('what could be anything else than a stream reaches no program', async () => {
  await install('vlc')
  for (const address of ['--help', 'file:///etc/passwd', '/etc/passwd', 'http://', 'file://recordings/../12.ts']) {
    expect(await players.launch('vlc', { ...stream, address })).toBe('failed')
  }
  await expect(given()).rejects.toThrow('ENOENT')
})

test('a program that is missing or ends at once was not started', async () => {
  vi.stubEnv('PATH', folder)
  // The receiver plays on, since there is no program that could take its connection.
  const displaced = vi.fn()
  const receiver = { isReceiver: true, displaced }
  await connections.use(stream.address, {}, new AbortController().signal, receiver).open(async () => {})
  expect(await players.launch('vlc', { ...stream, connectionLimit: 1 })).toBe('notInstalled')
  expect(displaced).not.toHaveBeenCalled()
  await install('xdg-open', 'exit 3')
  expect(await players.launch('systemChooser', stream)).toBe('failed')
  expect(lines.filter((line) => line.includes('secret'))).toEqual([])
})
