/** Logos are many and small, art is all else. */
export type ImageKind = 'logo' | 'art'

/** Where the page finds a picture from the internet: in the host's cache. */
export function cachedImageAddress(address: string, kind: ImageKind): string {
  const query = new URLSearchParams({ kind, url: address.trim(), server: findServer() ?? '' })
  if (timesForgotten > 0) query.set('again', String(timesForgotten))
  return `/image?${query.toString()}`
}

/**
 * Pictures may come from this home's own network only where the server of their playlist is in it too: any other list could
 * make the program press buttons in the router. `find` gives the server of the playlist that is shown.
 */
export function setPictureServer(find: () => string | null | undefined) {
  findServer = find
}

/** By its name alone a server is nowhere: a provider's DNS can say anything. What counts is where the content came from. */
export const pictureServerOf = (playlist: PictureSource) =>
  playlist.homeAddress === null ? (playlist.host ?? playlist.m3uUrl) : `http://${playlist.homeAddress}`

interface PictureSource {
  readonly homeAddress: string | null
  readonly host: string | null
  readonly m3uUrl: string | null
}

let findServer: () => string | null | undefined = () => null
let timesForgotten = 0

/** The browser has pictures in memory by their address: with another one it asks for them again. */
export function forgetImages() {
  timesForgotten++
}
