import { xtreamStreamIdOrDerived } from '../../../database/channel_streams.ts'
import type { Channel, EpgProgram, Playlist } from '../../../database/records.ts'
import { fillCatchupTemplate, wholeMinutes } from '../../catalogue/catchup_template.ts'

/** Thrown if a source has no address that may be played. */
export class CatchupUrlError extends Error {
  readonly kind: 'missingXtreamStreamId' | 'other'

  constructor(message: string, kind: CatchupUrlError['kind'] = 'other') {
    super(message)
    this.kind = kind
  }
}

type Programme = Pick<EpgProgram, 'start' | 'stop'>

/**
 * The address of a past programme in the channel's archive. Without `serverTimeZone`, it uses the device's time zone.
 */
export function buildCatchupUrl(
  playlist: Playlist,
  channel: Channel,
  programme: Programme,
  serverTimeZone?: string,
  now = new Date(),
): string {
  const address =
    buildXtreamTimeshiftUrl(playlist, channel, programme, serverTimeZone) ??
    expandCatchupTemplate(channel, programme, now)
  if (address !== null) return address
  const isXtream = playlist.kind === 'xtream'
  throw new CatchupUrlError(
    `Catch-up URL could not be built for channel ${channel.id} ` +
      `(tvArchive=${channel.tvArchive}, kind=PlaylistKind.${isXtream ? 'xtream' : 'm3uUrl'})`,
    isXtream && !xtreamStreamIdOrDerived(channel) ? 'missingXtreamStreamId' : 'other',
  )
}

/** The smallest difference between two times that the archive's addresses can express: a second, or often a minute. */
export function archiveStepMs(playlist: Playlist, channel: Channel): number {
  const now = new Date(0)
  const addressAt = (seconds: number) => {
    const hour = { start: new Date(seconds * 1000), stop: new Date((seconds + 3600) * 1000) }
    return buildCatchupUrl(playlist, channel, hour, undefined, now)
  }
  return addressAt(0) === addressAt(1) ? 60_000 : 1000
}

function buildXtreamTimeshiftUrl(
  playlist: Playlist,
  channel: Channel,
  { start, stop }: Programme,
  timeZone: string | undefined,
): string | null {
  const { host, username, password } = playlist
  const streamId = xtreamStreamIdOrDerived(channel)
  const minutes = wholeMinutes((stop.getTime() - start.getTime()) / 1000)
  if (playlist.kind !== 'xtream' || !channel.tvArchive || !host || !username || !password) return null
  if (!streamId || minutes <= 0) return null
  // If an account allows HLS alone, its channels have addresses that end in ".m3u8".
  const format = channel.streamUrl.endsWith(`/${streamId}.m3u8`) ? 'm3u8' : 'ts'
  const login = `${encodeURIComponent(username)}/${encodeURIComponent(password)}`
  return `${normaliseProviderHost(host)}/timeshift/${login}/${minutes}/${localTime(start, timeZone)}/${encodeURIComponent(streamId)}.${format}`
}

/** The time as Xtream servers expect it: "2024-03-03:20-05". */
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

/** The archive address made from the channel's template, or null if the channel has none. */
function expandCatchupTemplate(
  { name, providerStreamId, catchupSource, streamUrl }: Channel,
  { start, stop }: Programme,
  now: Date,
): string | null {
  const filled =
    catchupSource && fillCatchupTemplate(catchupSource, { name, tvgId: providerStreamId, start, stop, now })
  if (!filled) return null
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(filled)) return filled
  // A template without "http://" or the like is only the end of the address, and is appended to the channel's own.
  return streamUrl + (streamUrl.includes('?') ? filled.replace(/^\?/, '&') : filled)
}
