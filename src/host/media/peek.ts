import type { HttpResponse } from '../../core/network/http.ts'

export interface PeekedAnswer {
  readonly start: Buffer
  readonly answer: HttpResponse
}

/** The first bytes of an answer, and the answer as if nobody had looked. */
export async function peek(answer: HttpResponse, bytes = 600): Promise<PeekedAnswer> {
  const reader = answer.body.getReader()
  const chunks: Uint8Array[] = []
  let length = 0
  while (length < bytes) {
    const { value } = await reader.read()
    if (!value) break
    chunks.push(value)
    length += value.length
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
  return { start: Buffer.concat(chunks), answer: { ...answer, body } }
}
