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
  PortalTooSlow,
} from './portal_errors.ts'
import { readRemotePlaylist, type RemotePlaylist } from './remote_playlist.ts'

const maxAnswerBytes = 8 * 1024 * 1024
/** The time limit for a whole answer, with all retries. */
const longestWaitMs = 30_000

export interface PortalApiOptions extends Pick<RetryOptions, 'wait'> {
  longestWaitMs?: number
}

export type SentPlaylist = Pick<Playlist, 'name' | 'kind' | 'host' | 'username' | 'password' | 'm3uUrl' | 'clientRef'>

/** This device's playlists on the web portal. */
export class PortalApi {
  readonly #runtime: WorkerRuntime
  readonly #address: string
  readonly #http: HttpClient
  readonly #longestWaitMs: number
  /** Settles when a new key is on the disk, or when that has failed and the old key is back in the settings. */
  #storing: Promise<unknown> = Promise.resolve()

  constructor(runtime: WorkerRuntime, address: string, options: PortalApiOptions = {}) {
    const { wait } = options
    this.#runtime = runtime
    this.#address = address
    this.#longestWaitMs = options.longestWaitMs ?? longestWaitMs
    const retrying = withRetries(runtime.http, { retryServerErrors: true, wait })
    this.#http = withHealthReports(retrying, runtime.platform.networkHealth)
  }

  async list(signal?: AbortSignal): Promise<RemotePlaylist[]> {
    return this.#ask('/playlists', { signal }, ({ playlists }) => {
      if (!Array.isArray(playlists)) throw new Error('no list of playlists')
      return playlists.map(readRemotePlaylist)
    })
  }

  /** Creates a playlist. Asked again with the same `clientRef`, the portal returns the entry that it already has. */
  create(playlist: SentPlaylist, signal?: AbortSignal): Promise<RemotePlaylist & { remoteId: number }> {
    if (!playlist.clientRef) throw new Error('A playlist is created with a client reference')
    const body = { ...bodyOf(playlist), client_ref: playlist.clientRef }
    return this.#ask('/playlists', { method: 'POST', body: JSON.stringify(body), signal }, (data) => {
      const entry = readRemotePlaylist(data.playlist)
      if (entry.remoteId === null) throw new Error('the new entry has no id')
      return { ...entry, remoteId: entry.remoteId }
    })
  }

  update(remoteId: number, playlist: SentPlaylist, signal?: AbortSignal): Promise<RemotePlaylist> {
    const request = { method: 'PATCH', body: JSON.stringify(bodyOf(playlist)), signal } as const
    return this.#ask(`/playlists/${remoteId}`, request, (data) => readRemotePlaylist(data.playlist))
  }

  delete(remoteId: number, signal?: AbortSignal): Promise<void> {
    return this.#ask(`/playlists/${remoteId}`, { method: 'DELETE', signal }, () => {})
  }

  /** Gets this device its first key. Does nothing when it has one. */
  async registerDevice(signal?: AbortSignal) {
    if (this.#key !== null) return
    const key = await this.#askForKey(signal)
    if (await this.#storeKey(key)) AppLogger.info('portal key stored for this device')
  }

  /** Replaces the key. Whoever is signed in with the old one is signed out once the new one is used. */
  async rotateKey(signal?: AbortSignal) {
    await this.#replaceKey(await this.#ask('/portal/key/rotate', { method: 'POST', signal }, readKey))
  }

  get #key(): string | null {
    return portalKeySetting.readFrom(this.#runtime.settings)
  }

  async #askForKey(signal?: AbortSignal): Promise<string> {
    const headers = { 'X-Device-Id': await this.#runtime.platform.device.getDeviceId() }
    return this.#send('/portal/key', { method: 'POST', signal }, headers, readKey)
  }

  async #replaceKey(key: string) {
    if (!(await this.#storeKey(key)) && !(await this.#storeKey(key))) throw new PortalKeyNotStored()
    AppLogger.info('portal key replaced (server issued a new one)')
  }

  /**
   * Stores a new key, and returns whether that worked. If not, the key must not be used: after its first use the portal
   * doesn't give it out again, and it would be lost at the next start.
   */
  async #storeKey(key: string): Promise<boolean> {
    const { settings } = this.#runtime
    const { key: name } = portalKeySetting
    const before = settings.get(name)
    const storing = confirmSettingPersisted(name, settings.set(name, key))
      .catch(() => false)
      .then((isStored) => {
        if (!isStored) settings.keepValue(name, before)
        return isStored
      })
    this.#storing = storing
    return storing
  }

  async #ask<T>(path: string, request: PortalRequest, read: (data: Record<string, unknown>) => T): Promise<T> {
    const deviceId = await this.#runtime.platform.device.getDeviceId()
    await this.#storing
    const key = this.#key
    if (!key) throw new NoPortalKeyException('this device has no portal key')
    const send = (currentKey: string) =>
      this.#send(path, request, { 'X-Device-Id': deviceId, 'X-Portal-Key': currentKey }, read)
    try {
      return await send(key)
    } catch (error) {
      if (!isKeyRefusal(error)) throw error
      return send(await this.#keyAfter(key, error, request.signal))
    }
  }

  /** The key to use after the portal has refused one. If the portal gives no other, throws the refusal. */
  async #keyAfter(refused: string, refusal: PortalApiException, signal?: AbortSignal): Promise<string> {
    await this.#storing
    // If the keys differ, the key was changed while the request was on its way.
    if (this.#key === refused) {
      const key = await this.#askForKey(signal).catch((error: unknown) => {
        throw error instanceof PortalApiException ? refusal : error
      })
      await this.#replaceKey(key)
    }
    return this.#key!
  }

  async #send<T>(
    path: string,
    request: PortalRequest,
    headers: Record<string, string>,
    read: (data: Record<string, unknown>) => T,
  ): Promise<T> {
    const { status, text } = await this.#exchange({
      ...request,
      url: this.#address + path,
      headers: { Accept: 'application/json', 'Content-Type': 'application/json; charset=utf-8', ...headers },
      connectTimeoutMs: 10_000,
      receiveTimeoutMs: this.#longestWaitMs,
      maxRedirects: 0,
    })
    const answer = parseJson(text)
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

  async #exchange(request: HttpRequest): Promise<{ status: number; text: string }> {
    const tooLate = AbortSignal.timeout(this.#longestWaitMs)
    const signal = request.signal ? AbortSignal.any([request.signal, tooLate]) : tooLate
    try {
      const response = await this.#http({ ...request, signal })
      return { status: response.status, text: await readText(response, maxAnswerBytes) }
    } catch (error) {
      throw tooLate.aborted && !request.signal?.aborted ? new PortalTooSlow('no whole answer', { cause: error }) : error
    }
  }
}

type PortalRequest = Omit<HttpRequest, 'url'>

export const isKeyRefusal = (error: unknown): error is PortalApiException =>
  error instanceof PortalApiException && ['portal_key_invalid', 'device_revoked'].includes(error.code)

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
