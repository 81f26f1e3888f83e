import { fork, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { startProvider, type SampleProvider } from '../../tools/provider/provider.ts'
import { startReceiver, type SampleReceiver } from '../../tools/receiver/receiver.ts'
import { Peer } from '../platform/calls/peer.ts'
import { splitWire } from '../platform/calls/wire.ts'
import type { CastSession, Platform } from '../platform/contracts.ts'
import { socketWire } from './host.ts'
import { keyCookieName, ownHost } from './loopback.ts'
import type { FromLauncher, ToLauncher } from './main.ts'

const key = 'test-key'
let home: string
let provider: SampleProvider
let receiver: SampleReceiver
const hosts: ChildProcess[] = []

beforeEach(async () => {
  vi.stubEnv('CAST_INTERFACE', '127.0.0.1')
  home = await mkdtemp(join(tmpdir(), 'qorvane-host-'))
  ;[provider, receiver] = await Promise.all([startProvider(), startReceiver()])
})
afterEach(async () => {
  for (const host of hosts.splice(0)) host.kill('SIGKILL')
  await Promise.all([provider.close(), receiver.close()])
  await rm(home, { recursive: true, force: true })
  vi.unstubAllEnvs()
})

/** Starts a host as the launcher does, and connects to it as a page that casts. */
async function start() {
  const program = fileURLToPath(new URL('main.ts', import.meta.url))
  const host = fork(program, { env: { ...process.env, QORVANE_HOME: home } })
  hosts.push(host)
  const message: FromLauncher = { type: 'start', key, port: 0 }
  host.send(message)
  const port = await new Promise<number>((resolve) => {
    host.on('message', (told: ToLauncher) => told.type === 'ready' && resolve(told.port))
  })
  const own = ownHost(key, port)
  const socket = new WebSocket(`ws://127.0.0.1:${port}/socket`, {
    origin: `http://${own}`,
    headers: { host: own, cookie: `${keyCookieName(port)}=${key}` },
  })
  await once(socket, 'open')
  const { casting } = new Peer(splitWire(socketWire(socket))('h')).services<Platform>()
  const page = { host, socket, casting, session: null as CastSession | null }
  // This call fails when the host ends.
  casting.watch((session) => (page.session = session), new AbortController().signal).catch(() => {})
  return page
}

async function cast({ casting }: Awaited<ReturnType<typeof start>>) {
  const ending = new AbortController()
  await new Promise<void>((resolve) => {
    const id = String(receiver.port)
    // This call fails when the host ends.
    casting.search((found) => found.some((device) => device.id === id) && resolve(), ending.signal).catch(() => {})
  })
  ending.abort()
  expect(await casting.connect(String(receiver.port))).toBe(true)
  const stream = { address: `${provider.address}/live/demo/demo/1.ts`, headers: {}, title: 'One', startSeconds: 0 }
  const content = { key: 'one', startMs: 0 }
  const media = { ...stream, content, subtitle: null, imageAddress: null, isLive: true, connectionLimit: 1 }
  expect(await casting.load(media)).toBe(true)
  await vi.waitUntil(() => provider.openStreams === 1)
}

test.each<[string, (host: ChildProcess) => void]>([
  ['its launcher lets it go, or dies', (host) => host.disconnect()],
  ['the machine shuts down', (host) => host.kill('SIGTERM')],
])('what a receiver plays ends with the host when %s', async (_, end) => {
  const page = await start()
  await cast(page)
  end(page.host)
  await once(page.host, 'exit')
  expect([receiver.state, receiver.isLaunched]).toEqual(['IDLE', false])
})

test('what a receiver plays ends with the window, too, though the host goes on to record', async () => {
  const page = await start()
  await cast(page)
  const message: FromLauncher = { type: 'closed' }
  page.host.send(message)
  page.socket.close()
  await expect.poll(() => receiver.isLaunched, { timeout: 20_000 }).toBe(false)
  expect(page.host.exitCode).toBe(null)
})

test('a start after a kill knows what a receiver still plays of ours, and stops nothing else', async () => {
  const killed = await start()
  await cast(killed)
  killed.host.kill('SIGKILL')
  await once(killed.host, 'exit')
  receiver.behave('is away')
  const next = await start()
  expect(receiver.state).toBe('PLAYING')
  receiver.behave('plays')
  await expect
    .poll(() => next.session, { timeout: 10_000 })
    .toMatchObject({
      isLeft: true,
      content: { key: 'one' },
      media: { title: 'One' },
    })
  next.host.kill('SIGKILL')
  await once(next.host, 'exit')

  receiver.playOthers(`${provider.address}/movie/demo/demo/1.mp4`)
  const last = await start()
  const file = join(home, 'sent_to_receiver.json')
  await expect.poll(() => existsSync(file), { timeout: 10_000 }).toBe(false)
  last.host.disconnect()
  await once(last.host, 'exit')
  expect([last.session, receiver.state]).toEqual([null, 'PLAYING'])
})
