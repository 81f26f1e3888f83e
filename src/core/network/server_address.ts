/**
 * Scheme, host and port of a web address, or null for any other text. The rest is dropped, since users paste a
 * provider's server with a folder or a whole query behind it.
 */
export function serverOf(address: string): string | null {
  const text = address.trim()
  // The browser's parser would also accept "http:host", and a host after three slashes.
  return /^https?:\/\/[^/?#\\]/i.test(text) ? (URL.parse(text)?.origin ?? null) : null
}

/** The address with "http://" before it if it has no scheme: users of the web portal may leave that out. */
export function withScheme(address: string): string {
  const text = address.trim()
  return text === '' || /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`
}

/**
 * The server in an address from the database or the web portal, which may never have been checked. A text without a
 * server stays as it is.
 */
export const storedServer = (address: string) => serverOf(withScheme(address)) ?? address
