export type Piece = string | Uint8Array

/**
 * An answer of the provider. Its body is sent piece by piece, as fast as the client takes it. A live stream is a body
 * without an end.
 */
export interface Answer {
  status: number
  headers: Record<string, string | number>
  body: Iterable<Piece> | AsyncIterable<Piece>
}

export function answer(type: string, body: Answer['body'], headers: Answer['headers'] = {}): Answer {
  return { status: 200, headers: { 'content-type': type, ...headers }, body }
}

export function jsonAnswer(value: unknown): Answer {
  return answer('application/json', [JSON.stringify(value)])
}

export function refusal(status: number, text: string, headers: Answer['headers'] = {}): Answer {
  return { status, headers: { 'content-type': 'text/plain', ...headers }, body: [text + '\n'] }
}

/** Joins short texts: one write for each would take longer than making them. */
export function* inChunks(texts: Iterable<string>): Generator<string> {
  let chunk = ''
  for (const text of texts) {
    chunk += text
    if (chunk.length > 65_536) {
      yield chunk
      chunk = ''
    }
  }
  yield chunk
}
