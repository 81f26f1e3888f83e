import type { HttpResponse } from '../../core/network/http.ts'

export interface PeekedAnswer {
  readonly start: Buffer
  readonly answer: HttpResponse
}

/**
 * Reads the beginning of an answer, until it is long enough to recognise what comes. The returned answer still has its
 * beginning.
 */
export async function peek(
  answer: HttpResponse,
  isEnough = (start: Buffer) => start.length >= 600,
): Promise<PeekedAnswer> {
  const reader = answer.body.getReader()
  const chunks: Uint8Array[] = []
  let start = Buffer.alloc(0)
  while (!isEnough(start)) {
    const { value } = await reader.read()
    if (!value) break
    chunks.push(value)
    start = Buffer.concat([start, value])
  }
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const chunk = chunks.shift() ?? (await reader.read()).value
        if (chunk) controller.enqueue(chunk)
        else controller.close()
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return { start, answer: { ...answer, body } }
}
