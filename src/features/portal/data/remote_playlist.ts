import { storedServer, withScheme } from '../../../core/network/server_address.ts'
import { isObject } from '../../../core/network/response_body.ts'
import type { PlaylistKind } from '../../../database/records.ts'
import { nameOrHost } from '../../catalogue/xtream_address.ts'

/** A playlist as the portal has it. */
export interface RemotePlaylist {
  /** Null only in a damaged answer. */
  readonly remoteId: number | null
  readonly name: string
  readonly kind: PlaylistKind
  readonly host: string | null
  readonly username: string | null
  readonly password: string | null
  readonly m3uUrl: string | null
  readonly userAgent: string
  readonly customHeaders: Readonly<Record<string, string>>
  readonly epgUrl: string | null
  readonly updatedAt: Date
  /** False when a reseller manages the playlist for the user. */
  readonly isOwn: boolean
  readonly locked: boolean
  /** The reference that the device gave the playlist when creating it on the portal. */
  readonly clientRef: string | null
}

/** Reads a playlist that the portal has sent. Throws if a field is missing: half a login would replace a good one. */
export function readRemotePlaylist(value: unknown): RemotePlaylist {
  if (!isObject(value)) throw new Error('the entry is no object')
  const read = <T>(key: string, is: (value: unknown) => value is T, absent: T | null): T => {
    const found = value[key] ?? absent
    if (!is(found)) throw new Error(`"${key}" is missing or of another kind`)
    return found
  }
  const orNull = <T>(key: string, is: (value: unknown) => value is T) =>
    value[key] == null ? null : read(key, is, null)
  // Takes out control characters. An address with any can't be stored, and would keep all other playlists from coming.
  const addressOrNull = (key: string) => {
    const text = orNull(key, isText)
    return text && withScheme(text.replaceAll(/\p{Cc}/gu, ''))
  }
  const [address, m3uUrl] = [addressOrNull('host'), addressOrNull('m3u_url')]
  const host = address && storedServer(address)
  return {
    remoteId: orNull('id', isWhole),
    name: nameOrHost(read('name', isText, null), host ?? m3uUrl),
    kind: read('kind', isKind, null),
    host,
    username: orNull('username', isText),
    password: orNull('password', isText),
    m3uUrl,
    userAgent: read('user_agent', isText, ''),
    customHeaders: read('custom_headers', isTextMap, {}),
    epgUrl: addressOrNull('epg_url'),
    updatedAt: new Date(read('updated_at', isTime, null)),
    isOwn: orNull('manage_source', isText) === 'user',
    locked: read('locked', isFlag, false),
    clientRef: orNull('client_ref', isText),
  }
}

const isText = (value: unknown) => typeof value === 'string'
const isFlag = (value: unknown) => typeof value === 'boolean'
const isWhole = (value: unknown): value is number => Number.isSafeInteger(value)
const isKind = (value: unknown): value is PlaylistKind => value === 'xtream' || value === 'm3u_url'
const isTime = (value: unknown): value is string => isText(value) && !Number.isNaN(Date.parse(value))
const isTextMap = (value: unknown): value is Record<string, string> =>
  isObject(value) && Object.values(value).every(isText)
