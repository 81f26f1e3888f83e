import { xtreamStreamIdOrDerived } from '../../../database/channel_streams.ts'
import type { Channel, EpgProgram, Playlist } from '../../../database/records.ts'

/** There is no address that could be played. */
export class CatchupUrlError extends Error {
  readonly kind: 'missingXtreamStreamId' | 'other'

  constructor(message: string, kind: CatchupUrlError['kind'] = 'other') {
    super(message)
    this.kind = kind
  }
}

type Programme = Pick<EpgProgram, 'start' | 'stop'>

/** Where a past programme of the channel can be played. Without the server's time zone, the device's has to do. */
export function buildCatchupUrl(
  playlist: Playlist,
  channel: Channel,
  programme: Programme,
  serverTimeZone?: string,
): string {
  const address =
    buildXtreamTimeshiftUrl(playlist, channel, programme, serverTimeZone) ?? expandCatchupTemplate(channel, programme)
  if (address !== null) return address
  const isXtream = playlist.kind === 'xtream'
  throw new CatchupUrlError(
    `Catch-up URL could not be built for channel ${channel.id} ` +
      `(tvArchive=${channel.tvArchive}, kind=PlaylistKind.${isXtream ? 'xtream' : 'm3uUrl'})`,
    isXtream && !xtreamStreamIdOrDerived(channel) ? 'missingXtreamStreamId' : 'other',
  )
}

/** How finely the archive's addresses tell where to begin: many only name minutes. */
export function archiveStepMs(playlist: Playlist, channel: Channel): number {
  const hourOf = (seconds: number) => ({ start: new Date(seconds * 1000), stop: new Date((seconds + 3600) * 1000) })
  const knowsSeconds = buildCatchupUrl(playlist, channel, hourOf(0)) !== buildCatchupUrl(playlist, channel, hourOf(1))
  return knowsSeconds ? 1000 : 60_000
}

function buildXtreamTimeshiftUrl(
  playlist: Playlist,
  channel: Channel,
  { start, stop }: Programme,
  timeZone: string | undefined,
): string | null {
  const { host, username, password } = playlist
  const streamId = xtreamStreamIdOrDerived(channel)
  const minutes = wholeMinutes(seconds(stop) - seconds(start))
  if (playlist.kind !== 'xtream' || !channel.tvArchive || !host || !username || !password) return null
  if (!streamId || minutes <= 0) return null
  const login = `${encodeURIComponent(username)}/${encodeURIComponent(password)}`
  return `${normaliseProviderHost(host)}/timeshift/${login}/${minutes}/${localTime(start, timeZone)}/${encodeURIComponent(streamId)}.ts`
}

/** As these servers expect it: "2024-03-03:20-05". */
function localTime(time: Date, timeZone: string | undefined): string {
  const wanted = { year: 'numeric', month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const
  const parts = new Intl.DateTimeFormat('en', { ...wanted, hourCycle: 'h23', timeZone }).formatToParts(time)
  const { year, month, day, hour, minute } = Object.fromEntries(parts.map(({ type, value }) => [type, value]))
  return `${year}-${month}-${day}:${hour}-${minute}`
}

function normaliseProviderHost(host: string): string {
  const trimmed = host.trim().replace(/(?<!\/)\/+$/, '')
  return /^https?:\/\//.test(trimmed) ? trimmed : `http://${trimmed}`
}

/** Fills in the channel's own template, such as "http://host/archive-{utc}-{duration}.m3u8" or "?utc=${start}". */
function expandCatchupTemplate(channel: Channel, { start, stop }: Programme): string | null {
  if (!channel.catchupSource) return null
  const duration = seconds(stop) - seconds(start)
  const values = new Map<string, string | number>([
    ...['start', 'utc', 'timestamp'].map((key) => [key, seconds(start)] as const),
    ...['end', 'utcend'].map((key) => [key, seconds(stop)] as const),
    ['duration', duration],
    ['duration_min', wholeMinutes(duration)],
    ...utcParts('start', start),
    ...utcParts('end', stop),
    ['name', encodeURIComponent(channel.name)],
    ['tvg_id', channel.providerStreamId],
  ])
  const filled = channel.catchupSource.replace(/\$?\{(\w+)\}/g, (text, key: string) => String(values.get(key) ?? text))
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(filled)) return filled
  // Only what the archive needs besides the channel's address.
  const { streamUrl } = channel
  return streamUrl + (streamUrl.includes('?') ? filled.replace(/^\?/, '&') : filled)
}

function utcParts(prefix: 'start' | 'end', time: Date): [string, string | number][] {
  return [
    [`${prefix}_year_full`, time.getUTCFullYear()],
    [`${prefix}_year`, time.getUTCFullYear()],
    [`${prefix}_mon`, twoDigits(time.getUTCMonth() + 1)],
    [`${prefix}_day`, twoDigits(time.getUTCDate())],
    [`${prefix}_hour`, twoDigits(time.getUTCHours())],
    [`${prefix}_min`, twoDigits(time.getUTCMinutes())],
    [`${prefix}_sec`, twoDigits(time.getUTCSeconds())],
  ]
}

const seconds = (time: Date) => Math.floor(time.getTime() / 1000)
const wholeMinutes = (duration: number) => Math.floor((duration + 30) / 60)
const twoDigits = (number: number) => String(number).padStart(2, '0')
