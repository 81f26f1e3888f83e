/**
 * Scheme, host and port of a web address; none for any other text. Nothing else counts of a provider's server: users
 * paste it with a folder, or with a whole query behind it.
 */
export function serverOf(address: string): string | null {
  const text = address.trim()
  // The browser's parser would also accept "http:host", and a host after three slashes.
  return /^https?:\/\/[^/?#\\]/i.test(text) ? (URL.parse(text)?.origin ?? null) : null
}
