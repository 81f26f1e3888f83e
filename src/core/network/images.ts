/** `logo` is a channel's logo: there are many, and they are small. `art` is any other picture. */
export type ImageKind = 'logo' | 'art'

/** The address under which the page gets a picture from the internet: the host keeps a copy of it. */
export function cachedImageAddress(address: string, kind: ImageKind): string {
  const query = new URLSearchParams({ kind, url: address.trim(), server: findServer() ?? '' })
  if (timesForgotten > 0) query.set('again', String(timesForgotten))
  return `/image?${query.toString()}`
}

/**
 * Sets how to find the server of the playlist that is shown. Pictures may come from this home's own network only if
 * that server is there too: otherwise any list could make the program press buttons in the router.
 */
export function setPictureServer(find: () => string | null | undefined) {
  findServer = find
}

/**
 * The server of a playlist, for `setPictureServer`. It counts as being in this home only if the playlist was loaded
 * from there. The host's name proves nothing, since a provider's DNS can give it any address.
 */
export const pictureServerOf = (playlist: PictureSource) =>
  playlist.homeAddress === null ? (playlist.host ?? playlist.m3uUrl) : `http://${playlist.homeAddress}`

interface PictureSource {
  readonly homeAddress: string | null
  readonly host: string | null
  readonly m3uUrl: string | null
}

let findServer: () => string | null | undefined = () => null
let timesForgotten = 0

/** Makes the page load all pictures again. The browser keeps them in memory by address, so every address changes. */
export function forgetImages() {
  timesForgotten++
}
