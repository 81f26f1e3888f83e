import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HttpFailure, type HttpRequest, type HttpResponse } from '../../core/network/http.ts'
import { ProviderConnections } from './provider_connections.ts'
import { mediaFailure } from './stream_failure.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A provider that allows some connections for each login, and notices late that one has ended. */
class SlowProvider {
  allowed = 1
  lateMs = 0
  refusal = { status: 403, text: '' }
  refusesAll = false
  requests = 0
  readonly #counted: { login: string; until: number }[] = []
  connections = this.connect()

  connect(diedAt?: number) {
    const lookup = { resolveStreamHost: async (address: string) => ({ address, headers: {} }) }
    return new ProviderConnections((request) => this.#answer(request), lookup, diedAt)
  }

  open(address: string, options?: Parameters<ProviderConnections['use']>[3]) {
    const stopping = new AbortController()
    const { client } = this.connections.use(address, {}, stopping.signal, options)
    const outcome = client({ url: address }).then(
      ({ status }) => status,
      (error: unknown) => mediaFailure(error).kind,
    )
    return { outcome, leave: () => stopping.abort() }
  }

  async #answer({ url, signal }: HttpRequest): Promise<HttpResponse> {
    this.requests++
    const login = url.split('/')[4]!
    await wait(20)
    if (signal!.aborted) throw new HttpFailure('cancelled', 'cancelled')
    const counted = this.#counted.filter((one) => one.login === login && Date.now() < one.until)
    if (this.refusesAll || counted.length >= this.allowed) {
      return { status: this.refusal.status, headers: {}, url, body: new Response(this.refusal.text || ' ').body! }
    }
    const connection = { login, until: Infinity }
    this.#counted.push(connection)
    signal!.addEventListener('abort', () => (connection.until = Date.now() + this.lateMs))
    return { status: 200, headers: {}, url, body: new Response(Buffer.alloc(1000)).body! }
  }
}

const channel = (number: number, login = 'demo') => `http://tv.test/live/${login}/secret/${number}.ts`

test.each([
  { lateMs: 150, refusal: { status: 403, text: '' } },
  { lateMs: 1500, refusal: { status: 403, text: '' } },
  { lateMs: 1500, refusal: { status: 458, text: '' } },
  { lateMs: 1500, refusal: { status: 200, text: 'Max connections reached' } },
])('ten quick changes end in a stream where $lateMs ms are refused with $refusal', async ({ lateMs, refusal }) => {
  const provider = Object.assign(new SlowProvider(), { lateMs, refusal })
  const first = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(1000)
  expect(await first.outcome).toBe(200)
  first.leave()
  for (let number = 2; number < 10; number++) {
    const { leave } = provider.open(channel(number))
    await vi.advanceTimersByTimeAsync(number * 40)
    leave()
  }
  const last = provider.open(channel(10))
  await vi.advanceTimersByTimeAsync(lateMs + 1000)
  expect(await last.outcome).toBe(200)
})

test('a refused login is told at once, or after some seconds where a stream of ours has just ended', async () => {
  const provider = new SlowProvider()
  const left = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(20)
  left.leave()
  provider.refusesAll = true
  const other = provider.open(channel(1, 'other'))
  const same = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(20)
  expect(await other.outcome).toBe('auth')
  expect(await Promise.race([same.outcome, Promise.resolve('waits')])).toBe('waits')
  await vi.advanceTimersByTimeAsync(4000)
  expect(await same.outcome).toBe('auth')
  expect(provider.requests).toBeLessThan(10)
})

test('after a start of the program, its provider may still count what the last run had open', async () => {
  const provider = Object.assign(new SlowProvider(), { lateMs: 3000 })
  const lost = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(20)
  lost.leave()
  provider.connections = provider.connect(performance.now())
  const recording = provider.open(channel(1), { recording: { maxConnections: 1 } })
  await vi.advanceTimersByTimeAsync(5000)
  expect(await recording.outcome).toBe(200)
})

test('a refusal for no known reason often passes at once', async () => {
  const provider = Object.assign(new SlowProvider(), { refusesAll: true, refusal: { status: 429, text: '' } })
  const { outcome } = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(500)
  provider.refusesAll = false
  await vi.advanceTimersByTimeAsync(500)
  expect(await outcome).toBe(200)
})

test('a login with which a stream plays is not wrong: the next one is too many, unless the first is about to end', async () => {
  const provider = new SlowProvider()
  const first = provider.open(channel(1))
  await vi.advanceTimersByTimeAsync(20)
  const second = provider.open(channel(2))
  await vi.advanceTimersByTimeAsync(1200)
  expect(await second.outcome).toBe('concurrent')
  expect(provider.connections.countOpen(channel(3))).toBe(1)
  const third = provider.open(channel(3))
  await vi.advanceTimersByTimeAsync(300)
  first.leave()
  expect(provider.connections.countOpen(channel(3))).toBe(0)
  await vi.advanceTimersByTimeAsync(1000)
  expect(await third.outcome).toBe(200)
})

for (const maxConnections of [1, null]) {
  test(`a recording takes the connection of a picture and keeps it (${maxConnections} allowed)`, async () => {
    const provider = Object.assign(new SlowProvider(), { lateMs: 8000 })
    const displaced = vi.fn()
    const picture = provider.open(channel(1), { displaced })
    await vi.advanceTimersByTimeAsync(1000)
    expect(await picture.outcome).toBe(200)
    const recording = provider.open(channel(2), { recording: { maxConnections } })
    await vi.waitFor(() => expect(displaced).toHaveBeenCalledWith(expect.objectContaining({ kind: 'concurrent' })))

    const asked = provider.requests
    expect(await provider.open(channel(1)).outcome).toBe('concurrent')
    expect(provider.requests).toBe(asked)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await recording.outcome).toBe(200)
    provider.lateMs = 0
    recording.leave()
    const again = provider.open(channel(1))
    await vi.advanceTimersByTimeAsync(1000)
    expect(await again.outcome).toBe(200)
  })
}

test('of two pictures a recording ends one, though the provider is late to notice', async () => {
  const provider = Object.assign(new SlowProvider(), { allowed: 2, lateMs: 1500 })
  const displaced: number[] = []
  for (const number of [1, 2]) {
    provider.open(channel(number), { displaced: () => displaced.push(number) })
    await vi.advanceTimersByTimeAsync(1000)
  }
  const recording = provider.open(channel(3), { recording: { maxConnections: 2 } })
  const outcomes: unknown[] = []
  recording.outcome.then((outcome) => outcomes.push(outcome)).catch(() => {}) // never fails
  await vi.waitUntil(() => outcomes.length > 0, { timeout: 10_000 })
  expect([outcomes, displaced.length]).toEqual([[200], 1])
})
