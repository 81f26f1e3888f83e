import { spawn } from 'node:child_process'
import { get, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { startProvider, type SampleProvider } from '../../../tools/provider/provider.ts'
import { keyCookieName, ownHost } from '../loopback.ts'
import { fixturePlayers, isLibmpvMissing } from './fixture_players.ts'

let provider: SampleProvider
let fixture: Awaited<ReturnType<typeof fixturePlayers>>

describe.skipIf(isLibmpvMissing())('with libmpv (Debian package libmpv2)', () => {
  beforeAll(async () => {
    provider = await startProvider()
    provider.faults.set('oneConnection')
    // Some users set this to keep programs from any proxy. libmpv must use ours all the same.
    vi.stubEnv('no_proxy', '*')
    fixture = await fixturePlayers()
  })
  afterAll(async () => {
    vi.unstubAllEnvs()
    await fixture[Symbol.asyncDispose]()
    await provider.close()
  })

  test.each([
    { what: 'H.264', path: 'live/demo/demo/1.ts', size: [1280, 720] },
    { what: 'HEVC', path: 'live/demo/demo/4.ts', size: [1280, 720] },
    { what: 'MPEG-2, whose pixels are oblong', path: 'live/demo/demo/8.ts', size: [1024, 576] },
    { what: 'a film with its index at the end', path: 'movie/demo/demo/9.mp4', size: [1280, 720] },
  ])('over one connection the page, and nobody else, gets moving pictures of $what', async ({ path, size }) => {
    const { mpv, mediaPort } = fixture
    const id = path.replaceAll('/', '-')
    const stopping = new AbortController()
    const { promise: isReady, resolve } = Promise.withResolvers<void>()
    const end = mpv.run(
      id,
      { hasPicture: true, bufferBytes: 8_000_000, decodesInHardware: false },
      ({ type }) => type === 'ready' && resolve(),
      stopping.signal,
    )
    await isReady
    const Host = ownHost('key', mediaPort)
    const request = (headers: OutgoingHttpHeaders) =>
      new Promise<IncomingMessage>((answered) =>
        get({ port: mediaPort, path: `/${id}/pictures`, headers: { Host, ...headers }, agent: false }, answered),
      )
    const Origin = `http://${ownHost('key', 1)}`
    const Cookie = `${keyCookieName(1)}=key`
    for (const headers of [{}, { Cookie }, { Origin }, { Origin: `http://${ownHost('key', 2)}`, Cookie }]) {
      expect((await request(headers)).statusCode).toBe(403)
    }

    await mpv.open(id, `${provider.address}/${path}`, {})
    const answer = await request({ Origin, Cookie })
    expect(answer.headers['access-control-allow-origin']).toBe(Origin)
    const pictures = picturesOf(answer)
    const first = (await pictures.next()).value!
    expect([first.width, first.height]).toEqual(size)
    // The fourth byte is the opacity: a transparent picture would show nothing.
    expect(first.pixels.subarray(-4)[3]).toBe(255)
    expect(new Set(first.pixels.subarray(0, 100_000)).size).toBeGreaterThan(10)
    while ((await pictures.next()).value!.pixels.equals(first.pixels));

    stopping.abort()
    await end
    await expect.poll(() => provider.openStreams).toBe(0)
  })

  test('a start that failed once is tried again', async () => {
    vi.stubEnv('NODE_OPTIONS', '--require=./missing.js')
    await expect(fixture.mpv.load()).rejects.toBeInstanceOf(Error)
    vi.stubEnv('NODE_OPTIONS', undefined)
    await fixture.mpv.load()
  })

  test('no player outlives a host that is killed', async () => {
    const module = new URL('./spawn_player.ts', import.meta.url).href
    const code = `const { spawnPlayer } = await import(${JSON.stringify(module)})
      console.log((await spawnPlayer()).id)`
    const host = spawn(process.execPath, ['--input-type=module-typescript', '--eval', code], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const player = await new Promise<number>((resolve) => host.stdout.once('data', (text) => resolve(Number(text))))
    expect(isRunning(player)).toBe(true)
    host.kill('SIGKILL')
    await expect.poll(() => isRunning(player)).toBe(false)
  })
})

async function* picturesOf(answer: IncomingMessage) {
  let bytes = Buffer.alloc(0)
  for await (const chunk of answer) {
    bytes = Buffer.concat([bytes, chunk as Buffer])
    if (bytes.length < 8) continue
    const [width, height] = [bytes.readUInt32LE(0), bytes.readUInt32LE(4)]
    const end = 8 + width * height * 4
    if (bytes.length < end) continue
    yield { width, height, pixels: bytes.subarray(8, end) }
    bytes = bytes.subarray(end)
  }
}

function isRunning(process_: number) {
  try {
    return process.kill(process_, 0)
  } catch {
    return false
  }
}
