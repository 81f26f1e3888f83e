import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../log/logger.ts'
import { DohResolver } from './doh_resolver.ts'

configureLogger({ print: () => {} })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  { what: 'an address', addresses: ['10.0.0.1'], seconds: 60 },
  { what: 'a failure', addresses: [], seconds: 30 },
])('$what is known for $seconds seconds, though the clock was set back', async ({ addresses, seconds }) => {
  let asked = 0
  const resolver = new DohResolver(
    async ({ url }) => {
      asked++
      const answer = { Status: 0, Answer: addresses.map((data) => ({ type: 1, data })) }
      return { status: 200, headers: {}, url, body: Response.json(answer).body! }
    },
    [{ name: 'own', address: 'http://doh/' }],
    null,
  )
  expect(await resolver.resolve('tv.test')).toEqual(addresses)
  vi.setSystemTime(Date.now() - 3_600_000)
  vi.advanceTimersByTime((seconds - 1) * 1000)
  await resolver.resolve('tv.test')
  expect(asked).toBe(1)
  vi.advanceTimersByTime(2000)
  expect(await resolver.resolve('tv.test')).toEqual(addresses)
  expect(asked).toBe(2)
})
