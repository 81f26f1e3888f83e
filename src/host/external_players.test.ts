import { chmod, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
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
  const lookup = { resolveStreamHost: async (address: string) => ({ address, headers: {} }) }
  connections = new ProviderConnections(httpTransport, lookup)
  players = new ExternalPlayers(connections, async (path) => join(folder, path), folder)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

/** A program of this name that notes what it was started with. */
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
  const list = join(folder, 'stream.m3u')
  await install('vlc')
  expect(await players.launch('vlc', stream)).toBe('started')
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

test('as long as a program has a stream its account has one less, and its login is right', async () => {
  await install('vlc')
  const provider = await serveForTest((_, response) => response.writeHead(403).end())
  const address = `${provider.origin}/live/me/secret/1.ts`
  const open = () => connections.use(address, {}, new AbortController().signal).client({ url: address })
  await expect(open()).rejects.toMatchObject({ kind: 'auth' })
  await players.launch('vlc', { ...stream, address })
  expect(connections.countOpen(address)).toBe(1)
  await expect.poll(() => connections.countOpen(address), { timeout: 10_000 }).toBe(0)
  await expect(open()).rejects.toMatchObject({ kind: 'concurrent', mayPass: true })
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
  expect(await players.launch('vlc', stream)).toBe('notInstalled')
  await install('xdg-open', 'exit 3')
  expect(await players.launch('systemChooser', stream)).toBe('failed')
  expect(lines.filter((line) => line.includes('secret'))).toEqual([])
})
