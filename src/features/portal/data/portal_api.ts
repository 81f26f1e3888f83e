import { AppLogger } from '../../../core/log/logger.ts'
import type { HttpClient, HttpRequest } from '../../../core/network/http.ts'
import { withHealthReports, withRetries, type RetryOptions } from '../../../core/network/interceptors.ts'
import { isObject, readText } from '../../../core/network/response_body.ts'
import { portalKeySetting } from '../../../core/settings/app_settings.ts'
import { confirmSettingPersisted } from '../../../core/settings/settings_store.ts'
import type { Playlist } from '../../../database/records.ts'
import type { WorkerRuntime } from '../../../platform/worker_runtime.ts'
import {
  apiErrorCodes,
  NoPortalKeyException,
  PortalApiException,
  PortalContentRefusedException,
  PortalKeyNotStored,
} from './portal_errors.ts'
import { readRemotePlaylist, type RemotePlaylist } from './remote_playlist.ts'

const maxAnswerBytes = 8 * 1024 * 1024

export type SentPlaylist = Pick<Playlist, 'name' | 'kind' | 'host' | 'username' | 'password' | 'm3uUrl' | 'clientRef'>

/** The device's own playlists on the web portal. */
export class PortalApi {
  readonly #runtime: WorkerRuntime
  readonly #address: string
  readonly #http: HttpClient

  constructor(runtime: WorkerRuntime, address: string, { wait }: Pick<RetryOptions, 'wait'> = {}) {
    this.#runtime = runtime
    this.#address = address
    const retrying = withRetries(runtime.http, { retryServerErrors: true, wait })
    this.#http = withHealthReports(retrying, runtime.platform.networkHealth)
  }

  async list(): Promise<RemotePlaylist[]> {
    return this.#ask('/playlists', {}, ({ playlists }) => {
      if (!Array.isArray(playlists)) throw new Error('no list of playlists')
      return playlists.map(readRemotePlaylist)
    })
  }

  /** Asked twice with the same `clientRef`, the portal gives the entry that it has. */
  create(playlist: SentPlaylist): Promise<RemotePlaylist & { remoteId: number }> {
    if (!playlist.clientRef) throw new Error('A playlist is created with a client reference')
    const body = { ...bodyOf(playlist), client_ref: playlist.clientRef }
    return this.#ask('/playlists', { method: 'POST', body: JSON.stringify(body) }, (data) => {
      const entry = readRemotePlaylist(data.playlist)
      if (entry.remoteId === null) throw new Error('the new entry has no id')
      return { ...entry, remoteId: entry.remoteId }
    })
  }

  update(remoteId: number, playlist: SentPlaylist): Promise<RemotePlaylist> {
    const request = { method: 'PATCH', body: JSON.stringify(bodyOf(playlist)) } as const
    return this.#ask(`/playlists/${remoteId}`, request, (data) => readRemotePlaylist(data.playlist))
  }

  delete(remoteId: number): Promise<void> {
    return this.#ask(`/playlists/${remoteId}`, { method: 'DELETE' }, () => {})
  }

  /** Gets this device its first key. Does nothing when there is one. */
  async registerDevice() {
    const { settings, platform } = this.#runtime
    if (portalKeySetting.readFrom(settings)) return
    const headers = { 'X-Device-Id': await platform.device.getDeviceId() }
    const key = await this.#send('/portal/key', { method: 'POST' }, headers, readKey)
    if (await this.#storeKey(key)) AppLogger.info('portal key stored for this device')
  }

  /** Whoever is signed in with the old key is signed out once the new one is used. */
  async rotateKey() {
    const key = await this.#ask('/portal/key/rotate', { method: 'POST' }, readKey)
    if (!(await this.#storeKey(key)) && !(await this.#storeKey(key))) throw new PortalKeyNotStored()
    AppLogger.info('portal key replaced (server issued a new one)')
  }

  /** The portal gives a new key again until it is used: one that would be lost at the next start must not be. */
  async #storeKey(key: string): Promise<boolean> {
    const { settings } = this.#runtime
    const { key: name } = portalKeySetting
    const before = settings.get(name)
    const isStored = await confirmSettingPersisted(name, settings.set(name, key)).catch(() => false)
    if (!isStored) settings.keepValue(name, before)
    return isStored
  }

  async #ask<T>(path: string, request: Omit<HttpRequest, 'url'>, read: (data: Record<string, unknown>) => T) {
    const { settings, platform } = this.#runtime
    const key = portalKeySetting.readFrom(settings)
    if (!key) throw new NoPortalKeyException('this device has no portal key')
    const headers = { 'X-Device-Id': await platform.device.getDeviceId(), 'X-Portal-Key': key }
    return this.#send(path, request, headers, read)
  }

  async #send<T>(
    path: string,
    request: Omit<HttpRequest, 'url'>,
    headers: Record<string, string>,
    read: (data: Record<string, unknown>) => T,
  ): Promise<T> {
    const response = await this.#http({
      ...request,
      url: this.#address + path,
      headers: { Accept: 'application/json', 'Content-Type': 'application/json; charset=utf-8', ...headers },
      connectTimeoutMs: 10_000,
      receiveTimeoutMs: 30_000,
      maxRedirects: 0,
    })
    const { status } = response
    const answer = parseJson(await readText(response, maxAnswerBytes))
    if (status === 422 && isObject(answer) && !('ok' in answer)) throw new PortalContentRefusedException()
    if (isObject(answer) && answer.ok === false && isObject(answer.error)) {
      const { code } = answer.error
      throw new PortalApiException(apiErrorCodes.find((known) => known === code) ?? 'unknown', status)
    }
    const data = isObject(answer) && answer.ok === true ? answer.data : null
    try {
      if (isObject(data)) return read(data)
    } catch (error) {
      AppLogger.warn(`the portal's answer can't be read: ${String(error)}`)
    }
    throw new PortalApiException('server_error', status)
  }
}

function readKey({ portal_key_plain: key }: Record<string, unknown>): string {
  if (typeof key !== 'string' || key === '') throw new Error('the answer holds no key')
  return key
}

const bodyOf = ({ name, kind, host, username, password, m3uUrl }: SentPlaylist) => ({
  kind,
  display_name: name,
  ...(kind === 'm3u_url' ? { m3u_url: m3uUrl } : { host, username, password }),
  override_reseller: true,
})

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
