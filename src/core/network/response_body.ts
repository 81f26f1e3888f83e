import { sendableError } from '../errors/error_data.ts'
import { ArrivingText } from '../text/arriving_text.ts'
import { HttpFailure, type HttpResponse } from './http.ts'

export class SizeLimitExceeded extends Error {
  static {
    sendableError('SizeLimitExceeded', this)
  }

  constructor(maxBytes: number) {
    super(`more than ${maxBytes} bytes`)
  }
}

export async function readBytes(response: HttpResponse, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  const chunks = await Array.fromAsync(chunksOf(response, maxBytes))
  const bytes = new Uint8Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let at = 0
  for (const chunk of chunks) {
    bytes.set(chunk, at)
    at += chunk.length
  }
  return bytes
}

export async function readText(response: HttpResponse, maxBytes: number): Promise<string> {
  let text = ''
  for await (const piece of textOf(response, maxBytes)) text += piece
  return text
}

/** The answer's text, in pieces as they arrive. */
export async function* textOf(response: HttpResponse, maxBytes: number): AsyncGenerator<string> {
  const text = new ArrivingText(response.headers['content-type'])
  for await (const chunk of chunksOf(response, maxBytes)) yield* text.read(chunk)
  yield text.readEnd()
}

/**
 * The answer's bytes as they arrive. Throws if there are more than `maxBytes`: at once if the answer declares its
 * length.
 */
async function* chunksOf({ headers, body }: HttpResponse, maxBytes: number): AsyncGenerator<Uint8Array> {
  if (Number(headers['content-length']) > maxBytes) {
    await body.cancel()
    throw new SizeLimitExceeded(maxBytes)
  }
  let length = 0
  // Leaving the loop cancels the body.
  for await (const chunk of refuseDripping(body)) {
    length += chunk.length
    if (length > maxBytes) throw new SizeLimitExceeded(maxBytes)
    yield chunk
  }
}

/**
 * The least speed that is accepted after an answer's first minute. A slower answer would keep the next lists and guides
 * waiting for hours.
 */
const leastBytesPerSecond = 16 * 1024
const graceMs = 60_000

/**
 * Gives up an answer that arrives too slowly. The time-out for silence doesn't end such an answer, since each byte
 * starts that time-out anew.
 */
export async function* refuseDripping(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let length = 0
  let waitedMs = 0
  let since = performance.now()
  for await (const chunk of body) {
    waitedMs += performance.now() - since
    length += chunk.length
    if (length < ((waitedMs - graceMs) / 1000) * leastBytesPerSecond) {
      throw new HttpFailure('receiveTimeout', 'the answer only drips')
    }
    yield chunk
    since = performance.now()
  }
}

export async function readJson(response: HttpResponse, maxBytes: number): Promise<unknown> {
  return JSON.parse(await readText(response, maxBytes))
}

/** Whether a value is what JSON calls an object. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
