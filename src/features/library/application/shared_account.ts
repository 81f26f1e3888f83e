import { knownLimit } from '../../../core/network/connection_share.ts'
import { accountName, loginOf } from '../../../core/network/provider_login.ts'
import type { AccessObjects } from '../../../database/access_objects.ts'
import { playlistFromRow, recordingFromRow, type Playlist, type Recording } from '../../../database/records.ts'
import { accountOf, type PlaylistSource } from '../../catalogue/application/playlist_source.ts'

/** What tells a recording's account. The playlist isn't enough, since its channels may belong to several accounts. */
export type AccountUse = Pick<Recording, 'playlistId' | 'sourceKey'>

/** An account at a provider, with all that shares its connections. */
export interface SharedAccount<R> {
  readonly playlistIds: readonly number[]
  readonly recordings: readonly R[]
  /** How many streams the account may have at once, or 0 if no playlist knows that. */
  readonly limit: number
}

/** Finds the account of a recording by its login, in the same way as the host does for each stream. */
export function findAccount<R extends AccountUse>(
  playlists: readonly (PlaylistSource & Pick<Playlist, 'id' | 'accountMaxConnections' | 'accountCheckedAt'>)[],
  recordings: readonly R[],
  wanted: AccountUse,
): SharedAccount<R> {
  const known = new Map(playlists.map((playlist) => [playlist.id, accountOfPlaylist(playlist)]))
  const accountsOf = ({ playlistId, sourceKey }: AccountUse): readonly unknown[] => {
    const found = [known.get(playlistId), sourceKey && accountInAddress(sourceKey)].filter(Boolean)
    return found.length > 0 ? found : [playlistId]
  }
  const accounts = accountsOf(wanted)
  const sharing = playlists.filter(({ id }) => id === wanted.playlistId || accounts.includes(known.get(id)))
  return {
    playlistIds: sharing.map(({ id }) => id),
    recordings: recordings.filter((recording) => accountsOf(recording).some((account) => accounts.includes(account))),
    // The newest answer of the provider counts. A playlist without a limit may just not have been refreshed yet.
    limit:
      sharing
        .toSorted((a, b) => Number(b.accountCheckedAt) - Number(a.accountCheckedAt))
        .map(({ accountMaxConnections }) => knownLimit(accountMaxConnections))
        .find((limit) => limit !== null) ?? 0,
  }
}

/** Reads the accounts from the database, with the recordings that run or are planned. */
export function readAccounts({ playlists, recordings }: AccessObjects) {
  const all = Array.from(playlists.selectLivePlaylists(), playlistFromRow)
  const active = Array.from(recordings.listActive(), recordingFromRow)
  const find = (wanted: AccountUse) => findAccount(all, active, wanted)
  /** Lists the accounts that have recordings. */
  const list = () => {
    const accounts: SharedAccount<Recording>[] = []
    for (const recording of active) {
      if (!accounts.some(({ recordings }) => recordings.includes(recording))) accounts.push(find(recording))
    }
    return accounts
  }
  return { find, list }
}

function accountOfPlaylist(source: PlaylistSource): string | null {
  const login = accountOf(source)
  return login && accountName([URL.parse(login.host)?.hostname ?? login.host, login.username])
}

/** The account whose login an address holds, or null. */
export function accountInAddress(address: string): string | null {
  const login = URL.canParse(address) ? loginOf(address) : null
  return login?.[1] ? accountName(login) : null
}
