import { sendableError } from '../errors/error_data.ts'
import type { HttpResponse } from './http.ts'

export class SizeLimitExceeded extends Error {
  static {
    sendableError('SizeLimitExceeded', this)
  }
  readonly maxBytes: number

  constructor(maxBytes: number) {
    super(`more than ${maxBytes} bytes`)
    this.maxBytes = maxBytes
  }
}

/** The whole body; one that is too long is given up at once, before it is read where its length is declared. */
export async function readBytes({ headers, body }: HttpResponse, maxBytes: number): Promise<Uint8Array<ArrayBuffer>> {
  if (Number(headers['content-length']) > maxBytes) {
    await body.cancel()
    throw new SizeLimitExceeded(maxBytes)
  }
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop cancels the body.
  for await (const chunk of body) {
    length += chunk.length
    if (length > maxBytes) throw new SizeLimitExceeded(maxBytes)
    chunks.push(chunk)
  }
  const bytes = new Uint8Array(length)
  let at = 0
  for (const chunk of chunks) {
    bytes.set(chunk, at)
    at += chunk.length
  }
  return bytes
}

/** UTF-8; malformed bytes are replaced. */
export async function readText(response: HttpResponse, maxBytes: number): Promise<string> {
  return new TextDecoder().decode(await readBytes(response, maxBytes))
}

export async function readJson(response: HttpResponse, maxBytes: number): Promise<unknown> {
  return JSON.parse(await readText(response, maxBytes))
}
