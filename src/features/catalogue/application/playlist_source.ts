import type { Playlist, XtreamCredentials } from '../../../database/records.ts'
import { parseXtreamGetPhpUrl } from '../xtream_address.ts'

/** Where a playlist comes from: an account, or the address of an M3U list. */
export type PlaylistSource = Pick<Playlist, 'kind' | 'host' | 'username' | 'password' | 'm3uUrl'>

/** The account behind the playlist. An M3U address may hold one too. */
export function accountOf({ kind, host, username, password, m3uUrl }: PlaylistSource): XtreamCredentials | null {
  if (kind === 'm3u_url') return parseXtreamGetPhpUrl(m3uUrl ?? '')
  return host === null || username === null || password === null ? null : { host, username, password }
}

export const hasSource = (source: PlaylistSource) =>
  source.kind === 'm3u_url' ? !!source.m3uUrl : !!source.host && !!source.username && !!source.password

/** Whether two sources are the same. An account and the address of its M3U list are the same source. */
export function isSameSource(a: PlaylistSource, b: PlaylistSource): boolean {
  const identityOf = (source: PlaylistSource) => {
    const { host, username, password } = accountOf(source) ?? {}
    return JSON.stringify(host === undefined ? source.m3uUrl : [host, username, password])
  }
  return identityOf(a) === identityOf(b)
}

/**
 * Gives a source the form that the playlist has, account or list, if possible: a server may serve only one of the two.
 */
export function sourceInForm(kind: Playlist['kind'], source: PlaylistSource): PlaylistSource {
  const account = kind === 'xtream' && source.kind === 'm3u_url' ? accountOf(source) : null
  if (account) return { kind, ...account, m3uUrl: null }
  const { host, username, password, m3uUrl } = source
  return { kind: source.kind, host, username, password, m3uUrl }
}
