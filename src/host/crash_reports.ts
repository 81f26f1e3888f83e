import { parseEnvironment } from '../core/environment.ts'
import type { CrashEvent } from '../core/errors/crash_event.ts'
import type { HttpClient } from '../core/network/http.ts'
import type { CrashReportsService, FilesService } from '../platform/contracts.ts'

/** Sends the page's crash reports to the service that `.env` names, and nowhere else. */
export class CrashReports implements CrashReportsService {
  readonly #files: FilesService
  readonly #http: HttpClient

  constructor(files: FilesService, http: HttpClient) {
    this.#files = files
    this.#http = http
  }

  async hasAddress() {
    return (await this.#address()) !== null
  }

  async send(event: CrashEvent) {
    const address = await this.#address()
    if (!address) throw new Error('there is no address for crash reports')
    const item = JSON.stringify(event)
    const { status, body } = await this.#http({
      url: address.endpoint,
      method: 'POST',
      headers: {
        'Content-Type': 'application/x-sentry-envelope',
        'X-Sentry-Auth': `Sentry sentry_version=7, sentry_client=qorvane/${event.dist}, sentry_key=${address.key}`,
      },
      // One JSON text in each line: the head of the envelope, the head of its item, and the item.
      body: [
        JSON.stringify({ event_id: event.event_id, sent_at: new Date().toISOString() }),
        JSON.stringify({ type: 'event', length: Buffer.byteLength(item) }),
        item,
      ].join('\n'),
      maxRedirects: 0,
    })
    await body.cancel()
    if (status < 200 || status > 299) throw new Error(`the crash report was refused with ${status}`)
  }

  async #address() {
    const { SENTRY_DSN = '' } = parseEnvironment((await this.#files.readText('.env')) ?? '')
    return parseCrashReportAddress(SENTRY_DSN)
  }
}

const reservedHosts = ['example.com', 'example.org', 'invalid']

/**
 * Reads "https://KEY@HOST/PATH/PROJECT", where the project is a number. Null for anything else, and for hosts that only
 * stand in examples.
 */
export function parseCrashReportAddress(text: string): { endpoint: string; key: string } | null {
  const url = /\s/.test(text) ? null : URL.parse(text)
  const [, path, project] = /^(.*\/)(\d{1,20})$/.exec(url?.pathname ?? '') ?? []
  if (url?.protocol !== 'https:' || !url.username || project === undefined) return null
  if (/[?#]/.test(text) || reservedHosts.some((host) => `.${url.hostname}`.endsWith(`.${host}`))) return null
  return { endpoint: `https://${url.host}${path}api/${project}/envelope/`, key: url.username }
}
