import { AppLogger } from '../../../core/log/logger.ts'
import { HttpFailure } from '../../../core/network/http.ts'
import { sourceRequestHeaders } from '../../../core/network/request_headers.ts'
import { storedServer } from '../../../core/network/server_address.ts'
import { defaultPlaylistSetting } from '../../../core/settings/app_settings.ts'
import type { Container } from '../../../core/state/container.ts'
import type { ReachedServer } from '../../../platform/contracts.ts'
import { appDatabase, platform } from '../../../platform/services.ts'
import { choosePlaylist, selectedPlaylistId } from '../../library/application/playlist_state.ts'

export type ProbeFailure = 'timedOut' | 'noResponse' | 'badCertificate' | 'unreachable'

export interface ProbeResult {
  /** The provider that was asked, or null for the public internet. */
  readonly provider: { readonly host: string; readonly playlist: string } | null
  readonly outcome: ReachedServer | ProbeFailure
}

/** Asks the provider in use and the public internet at once, and tells a result for each. */
export async function runNetworkProbe(c: Container): Promise<ProbeResult[]> {
  const { networkProbe } = c.read(platform)
  const address = await findProvider(c)
  const provider = address && { host: URL.parse(address.host)?.host ?? '', playlist: address.playlist }
  return Promise.all([
    ...(address
      ? [outcomeOf(networkProbe.reach(address.host, address.headers)).then((outcome) => ({ provider, outcome }))]
      : []),
    outcomeOf(networkProbe.reachInternet()).then((outcome) => ({ provider: null, outcome })),
  ])
}

/** The server of the account in use. Null for an M3U list, whose streams may come from anywhere. */
async function findProvider(c: Container) {
  try {
    const playlists = await c.read(appDatabase).playlists.selectLivePlaylists()
    const used = choosePlaylist(playlists, [c.read(selectedPlaylistId), c.read(defaultPlaylistSetting)])
    if (used?.kind !== 'xtream' || !used.host) return null
    const host = storedServer(used.host)
    return { host, playlist: used.name, headers: sourceRequestHeaders({ ...used, host }, host) }
  } catch (error) {
    AppLogger.warn('network probe: the provider in use is not known', error)
    return null
  }
}

async function outcomeOf(answer: Promise<ReachedServer>): Promise<ReachedServer | ProbeFailure> {
  try {
    return await answer
  } catch (error) {
    const kind = error instanceof HttpFailure ? error.kind : 'unknown'
    if (kind === 'connectTimeout') return 'timedOut'
    if (kind === 'sendTimeout' || kind === 'receiveTimeout') return 'noResponse'
    return kind === 'badCertificate' || kind === 'tlsError' ? 'badCertificate' : 'unreachable'
  }
}
