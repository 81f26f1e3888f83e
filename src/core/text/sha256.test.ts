import { expect, test } from 'vitest'
import { sha256Hex } from './sha256.ts'

test('agrees with the built-in digest around the ends of a block and beyond ASCII', async () => {
  for (const text of [...Array.from({ length: 130 }, (_, length) => 'a'.repeat(length)), 'chaîne مثال 📺'.repeat(9)]) {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
    expect(sha256Hex(text)).toBe(new Uint8Array(digest).toHex())
  }
})
