import { expect, test } from 'vitest'
import { sendableError } from '../../core/errors/error_data.ts'
import { Rows, type ColumnHeads } from '../../database/table.ts'
import { ConnectionLost, Peer, UnknownCall } from './peer.ts'
import { wirePair } from './fixture_wires.ts'
import { splitWire } from './wire.ts'

class Refused extends Error {
  static {
    // The cast is needed because `user_messages.ts` lists only the program's errors, not this one of the test.
    sendableError('Refused' as never, this)
  }
  readonly status: number
  constructor(status: number, cause?: unknown) {
    super(`refused with ${status}`, { cause })
    this.status = status
  }
}

const heads: ColumnHeads = [
  ['id', 'integer'],
  ['isFavorite', 'flag'],
]

class Service {
  aborted: unknown = null
  running = 0

  add(a: number, b: number) {
    return a + b
  }
  tomorrow(day: Date) {
    return { day: new Date(day.getTime() + 86_400_000), none: null }
  }
  leaveOut(first: string | null = 'default', second = 'default') {
    return [first, second]
  }
  refuse(): never {
    throw new Refused(403, new Error('the provider said no'))
  }
  rows(count: number) {
    return new Rows<{ id: number; isFavorite: boolean }>(
      heads,
      Array.from({ length: count }, (_, i) => [i, i % 2]),
    )
  }
  async count(to: number, report: (n: number) => Promise<void>) {
    for (let n = 1; n <= to; n++) await report(n)
    return 'done'
  }
  async untilAborted(signal: AbortSignal) {
    this.running++
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    this.running--
    this.aborted = signal.reason
    signal.throwIfAborted()
  }
  async reportOnce(report: () => void, _other: AbortSignal, signal: AbortSignal) {
    report()
    await this.untilAborted(signal)
  }
}

function connect() {
  const [near, far] = wirePair()
  const served = new Service()
  new Peer(far, { service: served })
  const peer = new Peer(near)
  return { peer, served, service: peer.service<Service>('service'), wires: { near, far } }
}

test('values, dates and rows arrive as they were', async () => {
  const { service } = connect()
  expect(await service.add(2, 3)).toBe(5)
  expect(await service.tomorrow(new Date(0))).toEqual({ day: new Date(86_400_000), none: null })
  expect(await service.leaveOut(undefined, 'given')).toEqual(['default', 'given'])
  expect(await service.leaveOut(null)).toEqual([null, 'default'])
  const rows = await service.rows(1001)
  expect(rows).toHaveLength(1001)
  expect(rows[1000]).toEqual({ id: 1000, isFavorite: false })
})

test('an error keeps its class, its fields and its cause', async () => {
  const error = await connect()
    .service.refuse()
    .catch((caught: unknown) => caught)
  expect(error).toBeInstanceOf(Refused)
  expect(error).toMatchObject({ name: 'Refused', status: 403, cause: { message: 'the provider said no' } })
})

test('a reporter waits for its receiver, and a receiver that fails ends the call', async () => {
  const { service, served } = connect()
  const seen: number[] = []
  let busy = false
  const result = await service.count(5, async (n) => {
    expect(busy).toBe(false)
    busy = true
    await new Promise((resolve) => setTimeout(resolve, 1))
    busy = false
    seen.push(n)
  })
  expect([result, seen]).toEqual(['done', [1, 2, 3, 4, 5]])
  const failing = service.count(5, async () => {
    throw new Refused(1)
  })
  await expect(failing).rejects.toBeInstanceOf(Refused)

  const { signal } = new AbortController()
  const fail = () => {
    throw new Refused(2)
  }
  const waiting = service.reportOnce(fail, signal, signal)
  await expect(waiting).rejects.toBeInstanceOf(Refused)
  await expect.poll(() => served.aborted).toMatchObject({ name: 'AbortError' })
})

test('aborting reaches the far side; closing ends calls here and aborts them there', async () => {
  const { service, served, peer } = connect()
  const abort = new AbortController()
  const cancelled = service.untilAborted(abort.signal)
  abort.abort()
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' })

  const lost = service.untilAborted(new AbortController().signal)
  await expect.poll(() => served.running).toBe(1)
  peer.close()
  await expect(lost).rejects.toBeInstanceOf(ConnectionLost)
  await expect.poll(() => served.aborted).toBeInstanceOf(ConnectionLost)
  await expect(service.add(1, 1)).rejects.toBeInstanceOf(ConnectionLost)
})

test('only methods of the service itself can be called', async () => {
  const { peer } = connect()
  for (const [service, method] of [
    ['service', 'constructor'],
    ['service', 'hasOwnProperty'],
    ['service', 'missing'],
    ['toString', 'call'],
  ] as const)
    await expect(peer.call(service, method, [])).rejects.toBeInstanceOf(UnknownCall)
})

test('several wires over one stay apart', async () => {
  const [near, far] = wirePair()
  const farChannel = splitWire(far)
  const nearChannel = splitWire(near)
  new Peer(farChannel('a'), { who: { am: () => 'a' } })
  new Peer(farChannel('b'), { who: { am: () => 'b' } })
  const ask = (name: string) => new Peer(nearChannel(name)).service<{ am(): string }>('who').am()
  expect(await Promise.all([ask('a'), ask('b')])).toEqual(['a', 'b'])
})
