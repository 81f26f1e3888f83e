import { sha256Hex } from '../../../core/text/sha256.ts'
import type { Playlist } from '../../../database/records.ts'

/**
 * A hash of everything that decides what the provider answers. It is stored, so it must always be made in the same way.
 */
export function connectionFingerprint(playlist: Playlist): string {
  const { kind, host, username, password, m3uUrl, userAgent, customHeaders, epgUrl } = playlist
  const headers = Object.entries(customHeaders).sort(([a], [b]) => (a < b ? -1 : 1))
  const parts = [kind === 'xtream' ? kind : 'm3uUrl', host, username, password, m3uUrl, userAgent, headers, epgUrl]
  return sha256Hex(JSON.stringify(parts))
}
