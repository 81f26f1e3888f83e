import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../tools/provider/provider.ts'
import { filmSeconds, startReceiver, type SampleReceiver } from '../../../tools/receiver/receiver.ts'
import { configureLogger } from '../../core/log/logger.ts'
import type { CastDevice, CastMedia, CastSession } from '../../platform/contracts.ts'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { ProviderConnections } from '../media/provider_connections.ts'
import { Casting } from './casting.ts'

let home: string
let provider: SampleProvider
let receiver: SampleReceiver
let connections: ProviderConnections
let casting: Casting
let session: CastSession | null
const lines: string[] = []

beforeEach(async () => {
  vi.stubEnv('CAST_INTERFACE', '127.0.0.1')
  configureLogger({ print: (line) => lines.push(line), threshold: 'debug' })
  provider = await startProvider()
  receiver = await startReceiver()
  connections = new ProviderConnections(httpTransport, {
    resolveStreamHost: async (address) => ({ address, headers: {} }),
  })
  home = await mkdtemp(join(tmpdir(), 'qorvane-casting-'))
  casting = await Casting.start(connections, home)
  casting.watch((changed) => (session = changed), new AbortController().signal).catch(() => {})
})
afterEach(async () => {
  await casting.close()
  await receiver.close()
  await provider.close()
  await rm(home, { recursive: true })
  vi.unstubAllEnvs()
})

async function find({ port }: SampleReceiver): Promise<CastDevice> {
  const ending = new AbortController()
  let devices: CastDevice[] = []
  const search = casting.search((found) => (devices = found), ending.signal)
  const device = await vi.waitUntil(() => devices.find(({ id }) => id === String(port)))
  ending.abort()
  await search
  return device
}
async function connect() {
  const device = await find(receiver)
  expect(device).toMatchObject({ name: 'Living room', model: 'Sample receiver' })
  expect(await casting.connect(device.id)).toBe(true)
}
const media = (more: Partial<CastMedia> = {}) => ({
  address: `${provider.address}/live/demo/demo/1.ts`,
  headers: { Referer: 'http://tv' },
  title: 'One',
  subtitle: null,
  imageAddress: null,
  isLive: true,
  startSeconds: 0,
  connectionLimit: 5,
  content: { key: 'one', startMs: 0 },
  ...more,
})

const countOpen = () => connections.accountOf(media().address, {}).openStreams.length

test('a channel plays on a receiver that was found, and counts as one of our streams', async () => {
  await connect()
  expect(await casting.load(media())).toBe(true)
  await vi.waitUntil(() => session?.media?.state === 'playing' && provider.openStreams === 1)
  expect(session).toMatchObject({ device: { name: 'Living room' }, media: { title: 'One', isRefused: false } })
  expect(receiver.loads).toMatchObject([
    { media: { streamType: 'LIVE', contentType: 'video/mp2t' }, customData: { headers: { Referer: 'http://tv' } } },
  ])
  expect(countOpen()).toBe(1)
  await casting.pause()
  await vi.waitUntil(() => session?.media?.state === 'paused')
  await casting.endSession()
  expect([session, countOpen()]).toEqual([null, 0])
  await vi.waitUntil(() => provider.openStreams === 0)
  expect(lines.filter((line) => line.includes('demo/demo'))).toEqual([])
})

test('receivers are looked for where CAST_INTERFACE says, and nowhere when that is no address of ours', async () => {
  vi.stubEnv('CAST_INTERFACE', 'localhost')
  expect(await find(receiver)).toMatchObject({ name: 'Living room' })
  for (const nowhere of ['255.255.255.255', '203.0.113.1']) {
    lines.length = 0
    vi.stubEnv('CAST_INTERFACE', nowhere)
    const ending = new AbortController()
    const search = casting.search(() => {}, ending.signal)
    await expect.poll(() => lines.join()).toContain('CAST_INTERFACE must be an address of this machine')
    ending.abort()
    await search
  }
})

test('a film is announced as what it is, from its place on', async () => {
  await connect()
  const address = `${provider.address}/movie/demo/demo/1.mp4`
  await casting.load(media({ address, isLive: false, startSeconds: 90 }))
  expect(receiver.loads).toMatchObject([
    { currentTime: 90, media: { streamType: 'BUFFERED', contentType: 'video/mp4' } },
  ])
})

test('how far a film is, is told while it plays and once more when it ends, with its length', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  await connect()
  await casting.load(media({ isLive: false, startSeconds: 90 }))
  await vi.waitUntil(() => session?.media?.state === 'playing')
  const told: (number | undefined)[] = []
  casting.watch((now) => told.push(now?.media?.atSeconds), new AbortController().signal).catch(() => {})
  vi.advanceTimersByTime(30_000)
  expect(told.length).toBe(2)
  expect(told[1]).toBeGreaterThan(told[0]!)
  expect(session?.media?.durationSeconds).toBe(filmSeconds)
  // Another sender's film replaces ours. The receiver only reports that ours has ended, not how far it was.
  receiver.playOthers('http://127.0.0.1/film.mp4')
  await vi.waitUntil(() => told.length > 3)
  expect(told[2]).toBeGreaterThan(told[1]!)
})

test('a channel may be slow to begin on the receiver', async () => {
  await connect()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  receiver.behave('is slow')
  const loading = casting.load(media())
  await vi.waitUntil(() => receiver.loads.length > 0)
  await vi.advanceTimersByTimeAsync(20_000)
  receiver.behave('plays')
  expect(await loading).toBe(true)
})

test('a receiver begins once an account for one connection has noticed that our stream ended', async () => {
  await connect()
  const ending = new AbortController()
  await connections.use(media().address, {}, ending.signal).open(async () => {})
  ending.abort()
  const startedAt = performance.now()
  await casting.load(media({ connectionLimit: 1 }))
  expect(performance.now() - startedAt).toBeGreaterThan(1900)
})

test('one channel after another plays there, on an account for one connection', async () => {
  provider.faults.set('lateEnd')
  await connect()
  const channel = (id: number) => media({ address: `${provider.address}/live/demo/demo/${id}.ts`, connectionLimit: 1 })
  for (const id of [1, 2]) {
    expect(await casting.load(channel(id))).toBe(true)
    await vi.waitUntil(() => provider.openStreams === 1)
    expect(countOpen()).toBe(1)
  }
  // Of two channels chosen at the same time, only the last one is sent.
  expect(await Promise.all([casting.load(channel(3)), casting.load(channel(4))])).toEqual([true, true])
  expect(receiver.loads.map((load) => load.media.contentId.at(-4))).toEqual(['1', '2', '4'])
})

test.each([
  { when: 'the others are chosen at once', pauseMs: 0, manner: 'plays', noticedAfter: 1.5 },
  { when: 'the channel before is still loading', pauseMs: 2500, manner: 'is slow', noticedAfter: 1.5 },
  { when: 'the provider notices late that one has ended', pauseMs: 300, manner: 'plays', noticedAfter: 5 },
] as const)(
  'the channel chosen last plays there on an account for one connection, when $when',
  async ({ pauseMs, manner, noticedAfter }) => {
    provider.faults.set('lateEnd', { seconds: noticedAfter })
    await connect()
    const choose = (id: number) => {
      const address = `${provider.address}/live/demo/demo/${id}.ts`
      return casting.load(media({ address, connectionLimit: 1, content: { key: `${id}`, startMs: 0 } }))
    }
    expect(await choose(1)).toBe(true)
    receiver.behave(manner)
    const taken = []
    for (const id of [2, 3, 1]) {
      taken.push(choose(id))
      await wait(pauseMs)
    }
    receiver.behave('plays')
    expect(await Promise.all(taken)).toEqual(taken.map(() => true))
    const sent = receiver.loads.length
    expect(await choose(1)).toBe(true)
    expect([receiver.loads.length, receiver.loads.at(-1)!.media.contentId.at(-4)]).toEqual([sent, '1'])
    expect([receiver.state, provider.openStreams, session?.content?.key]).toEqual(['PLAYING', 1, '1'])
  },
)

test('a recording that needs the connection ends the session', async () => {
  await connect()
  await casting.load(media({ connectionLimit: 1 }))
  await vi.waitUntil(() => provider.openStreams === 1)
  const recording = { maxConnections: 1 }
  const ending = new AbortController()
  await connections.use(media().address, {}, ending.signal, { recording }).open(async () => {})
  await vi.waitUntil(() => session === null && provider.openStreams === 0)
  ending.abort()
})

test('another program that is started ends the session where the account has no room for both', async () => {
  await connect()
  await casting.load(media({ connectionLimit: 1 }))
  await vi.waitUntil(() => provider.openStreams === 1)
  const { address, headers } = media()
  expect(await connections.untilRoom({ address, headers, connectionLimit: 2 })).toBe(true)
  expect([session === null, provider.openStreams]).toEqual([false, 1])
  expect(await connections.untilRoom({ address, headers, connectionLimit: 1 })).toBe(true)
  expect([session, provider.openStreams]).toEqual([null, 0])
})

test('of two receivers chosen one right after the other, the second one plays', async () => {
  const other = await startReceiver({ name: 'Bedroom' })
  onTestFinished(() => other.close())
  const devices = [await find(receiver), await find(other)]
  expect(await Promise.all(devices.map(({ id }) => casting.connect(id)))).toEqual([false, true])
  expect(await casting.load(media())).toBe(true)
  expect([receiver.loads.length, other.loads.length]).toEqual([0, 1])
  await casting.endSession()
})

const othersFilm = () => `${provider.address}/movie/demo/demo/1.mp4`

test("somebody else's film ends our session, with its own place, and plays on", async () => {
  await connect()
  await casting.load(media({ isLive: false, startSeconds: 90 }))
  await vi.waitUntil(() => session?.media?.state === 'playing')
  const told: (CastSession | null)[] = []
  casting.watch((changed) => told.push(changed), new AbortController().signal).catch(() => {})
  receiver.playOthers(othersFilm())
  await vi.waitUntil(() => session === null)
  expect(told.at(-2)).toMatchObject({ content: { key: 'one' }, isLost: false })
  expect(told.every((one) => !one || one.media!.atSeconds >= 90)).toBe(true)
  expect([receiver.state, countOpen()]).toEqual(['PLAYING', 0])

  // A session that has sent nothing stops nothing when it ends.
  await connect()
  await casting.endSession()
  expect(receiver.state).toBe('PLAYING')
})

test('a receiver that hears no stop is told of at once, and found again when it answers', async () => {
  await connect()
  await casting.load(media())
  await vi.waitUntil(() => session?.media?.state === 'playing')
  receiver.behave('is silent')
  const ending = casting.endSession()
  expect(session).toMatchObject({ isEnding: true, isLost: false })
  const told: (CastSession | null)[] = []
  casting.watch((changed) => told.push(changed), new AbortController().signal).catch(() => {})
  await ending
  expect(told.at(-2)).toMatchObject({ isLost: true, isLeft: false })
  receiver.behave('plays')
  await vi.waitUntil(() => session?.isLeft, { timeout: 20_000 })
  expect(countOpen()).toBe(1)
  await casting.endSession()
  expect([session, receiver.state]).toEqual([null, 'IDLE'])
})

test('a lost receiver that fails to connect does not take the place of another one chosen meanwhile', async () => {
  const other = await startReceiver({ name: 'Bedroom' })
  onTestFinished(() => other.close())
  const { id: otherId } = await find(other)
  await connect()
  await casting.load(media())
  receiver.behave('is away')
  await vi.waitUntil(() => session === null)
  receiver.behave('is silent')
  const trying = casting.connect(String(receiver.port))
  expect(await casting.connect(otherId)).toBe(true)
  receiver.behave('is away')
  expect(await trying).toBe(false)
  receiver.behave('plays')
  await find(receiver)
  await wait(500)
  expect(session?.device.name).toBe('Bedroom')
})

test('nonsense from a receiver harms nothing', async () => {
  await connect()
  receiver.say({ type: 'RECEIVER_STATUS', status: { applications: 7 } })
  expect(await casting.load(media())).toBe(true)
  await vi.waitUntil(() => session?.media?.state === 'playing')
})

test('what goes wrong leaves no session behind', async () => {
  expect(await casting.connect('nobody')).toBe(false)
  await connect()
  expect(await casting.load(media({ address: 'file:///etc/passwd' }))).toBe(false)
  receiver.behave('refuses')
  expect(await casting.load(media())).toBe(false)
  expect(countOpen()).toBe(0)
  receiver.behave("can't decode")
  await casting.load(media())
  await vi.waitUntil(() => session?.media?.isRefused)
  expect(countOpen()).toBe(0)
  receiver.stop()
  await vi.waitUntil(() => session === null)

  receiver.behave('plays')
  await connect()
  await casting.load(media())
  const told: (CastSession | null)[] = []
  casting.watch((changed) => told.push(changed), new AbortController().signal).catch(() => {})
  await receiver.close()
  await vi.waitUntil(() => session === null)
  expect(told.at(-2)?.isLost).toBe(true)
  expect(await casting.load(media())).toBe(false)
  receiver = await startReceiver()
})
