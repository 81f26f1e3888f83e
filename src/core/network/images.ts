/** Logos are many and small, art is all else. */
export type ImageKind = 'logo' | 'art'

/** Where the page finds a picture from the internet: in the host's cache. */
export function cachedImageAddress(address: string, kind: ImageKind): string {
  return `/image?${new URLSearchParams({ kind, url: address.trim() }).toString()}`
}
