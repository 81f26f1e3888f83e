import { expect, onTestFinished, test, vi } from 'vitest'
import { readBytes } from './response_body.ts'

test.each([
  { what: 'a byte a second', seconds: 1, bytes: 1, outcome: 'receiveTimeout' },
  { what: '20 KB a second', seconds: 1, bytes: 20_000, outcome: 'read' },
  { what: 'a short answer, late', seconds: 19, bytes: 1, count: 2, outcome: 'read' },
])('an answer of $what: $outcome', async ({ seconds, bytes, count = 200, outcome }) => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const body = new ReadableStream<Uint8Array>(
    {
      pull(controller) {
        vi.advanceTimersByTime(seconds * 1000)
        if (count-- > 0) controller.enqueue(new Uint8Array(bytes))
        else controller.close()
      },
    },
    { highWaterMark: 0 },
  )
  const reading = readBytes({ status: 200, headers: {}, url: 'http://host/list', body }, 2 ** 30)
  expect(await reading.then(() => 'read').catch((error: { kind: string }) => error.kind)).toBe(outcome)
})
