/**
 * Scheme, host and port of a web address; none for any other text. Nothing else counts of a provider's server: users
 * paste it with a folder, or with a whole query behind it.
 */
export function serverOf(address: string): string | null {
  const text = address.trim()
  // The browser's parser would also accept "http:host", and a host after three slashes.
  return /^https?:\/\/[^/?#\\]/i.test(text) ? (URL.parse(text)?.origin ?? null) : null
}

/** As whoever wrote it elsewhere may have left out "http://", such as a user on the web. */
export function withScheme(address: string): string {
  const text = address.trim()
  return text === '' || /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`
}

/** The server in an address that isn't from a form of ours; what has none stays as it is. */
export const storedServer = (address: string) => serverOf(withScheme(address)) ?? address
