import { expect, test } from 'vitest'
import { HttpFailure, httpFailureKinds, type HttpClient } from './http.ts'
import { isRetryable, looksLikeLookupFailure, withHealthReports, withRetries } from './interceptors.ts'

test('which failures are worth another try, and which may come from a hidden name', () => {
  const passing = (rule: (error: unknown) => boolean) =>
    httpFailureKinds.filter((kind) => rule(new HttpFailure(kind, '')))
  expect(passing(isRetryable)).toEqual(['connectTimeout', 'sendTimeout', 'receiveTimeout', 'connectionError'])
  expect(passing(looksLikeLookupFailure)).toEqual(['connectTimeout', 'sendTimeout', 'connectionError'])
  expect(isRetryable(new Error('a fault of ours'))).toBe(false)
})

/** A client that answers with these statuses and failures, one after the other. */
function clientThat(...answers: (number | HttpFailure)[]): HttpClient {
  return async ({ url }) => {
    const answer = answers.shift()!
    if (answer instanceof HttpFailure) throw answer
    return { status: answer, headers: {}, url, body: new Response('').body ?? new ReadableStream() }
  }
}

test('answers of 500 and above are repeated only where that is asked for', async () => {
  const waits: number[] = []
  const options = { wait: async (ms: number) => void waits.push(ms), random: () => 0.9999 }
  const ask = async (client: HttpClient) => (await client({ url: 'http://a' })).status
  expect(await ask(withRetries(clientThat(502, 200), options))).toBe(502)
  expect(await ask(withRetries(clientThat(502, 503, 504, 200), { ...options, retryServerErrors: true }))).toBe(504)
  expect(waits).toEqual([1300, 4300])
})

test('a request that is cancelled while it waits for its next try ends at once', async () => {
  const stop = new AbortController()
  const client = withRetries(clientThat(new HttpFailure('connectionError', '')), { wait: () => new Promise(() => {}) })
  const answer = client({ url: 'http://a', signal: stop.signal })
  setTimeout(() => stop.abort())
  await expect(answer).rejects.toMatchObject({ kind: 'cancelled' })
})

test('the monitor hears each request once, whatever its retries, and nothing of cancelled ones', async () => {
  const heard: string[] = []
  const health = {
    reportSuccess: async () => void heard.push('success'),
    reportFailure: async (kind: string) => void heard.push(kind),
  }
  const refused = new HttpFailure('connectionError', '')
  const ask = (...answers: (number | HttpFailure)[]) =>
    withHealthReports(withRetries(clientThat(...answers), { wait: async () => {} }), health)({ url: 'http://a' })
  await ask(refused, 503)
  await expect(ask(refused, refused, refused)).rejects.toBe(refused)
  await expect(ask(new HttpFailure('badCertificate', ''))).rejects.toBeInstanceOf(HttpFailure)
  await expect(ask(new HttpFailure('cancelled', ''))).rejects.toBeInstanceOf(HttpFailure)
  expect(heard).toEqual(['success', 'socketError', 'tlsFailure', 'httpStatus'])
})
