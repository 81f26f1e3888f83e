/**
 * Makes the text that is stored in place of a PIN: "$pbkdf2-sha256$", rounds, "$", salt, "$", key, the last two in
 * Base64. The browser derives the key in a thread of its own, so the page doesn't stand still.
 */
export async function hashPin(pin: string): Promise<string> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const key = await deriveKey(pin, salt, rounds, 32)
  return ['', algorithm, rounds, urlSafe(salt), urlSafe(key)].join('$')
}

const algorithm = 'pbkdf2-sha256'
const rounds = 100_000

/** Whether a record was made from this PIN. A record that can't be read belongs to no PIN. */
export async function verifyPin(pin: string, record: string): Promise<boolean> {
  const [, name, iterations, ...texts] = record.split('$')
  if (name !== algorithm || texts.length !== 2) return false
  try {
    const [salt, wanted] = texts.map(bytesOf) as [Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>]
    // An empty key would fit every PIN.
    if (wanted.length === 0) return false
    const key = await deriveKey(pin, salt, Number(iterations), wanted.length)
    return key.reduce((difference, byte, i) => difference | (byte ^ wanted[i]!), 0) === 0
  } catch {
    return false
  }
}

async function deriveKey(pin: string, salt: Uint8Array<ArrayBuffer>, iterations: number, length: number) {
  const password = await crypto.subtle.importKey('raw', new TextEncoder().encode(pin), 'PBKDF2', false, ['deriveBits'])
  const way = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations }
  return new Uint8Array(await crypto.subtle.deriveBits(way, password, length * 8))
}

const urlSafe = (bytes: Uint8Array) => bytes.toBase64({ alphabet: 'base64url' })

/** Decodes Base64 in its usual alphabet or that for URLs. */
const bytesOf = (text: string) =>
  Uint8Array.fromBase64(text.replaceAll('-', '+').replaceAll('_', '/'), { lastChunkHandling: 'strict' })
