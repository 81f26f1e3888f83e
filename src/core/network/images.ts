/** Logos are many and small, art is all else. */
export type ImageKind = 'logo' | 'art'

/** Where the page finds a picture from the internet: in the host's cache. */
export function cachedImageAddress(address: string, kind: ImageKind): string {
  const query = new URLSearchParams({ kind, url: address.trim() })
  if (timesForgotten > 0) query.set('again', String(timesForgotten))
  return `/image?${query.toString()}`
}

let timesForgotten = 0

/** The browser has pictures in memory by their address: with another one it asks for them again. */
export function forgetImages() {
  timesForgotten++
}
