import { redactErrorText } from '../log/redaction.ts'
import { setting, settingsStore } from '../settings/setting.ts'
import { confirmSettingPersisted } from '../settings/settings_store.ts'
import type { Container } from '../state/container.ts'

const maxEntries = 50

/** A playback failure, kept for the diagnostics page. */
export interface ErrorLogEntry {
  readonly time: Date
  readonly channelId: number | null
  readonly channelName: string | null
  /** The error's text without addresses and logins. */
  readonly message: string
  /** A fixed word for the reason, such as "picture_frozen". */
  readonly reasonKey?: string
  /** A number that the reason's sentence needs: attempts made, seconds waited, or an HTTP status. */
  readonly reasonNumber?: number
}

/** The stored playback failures, the newest first. */
export const errorLog = setting<string, readonly ErrorLogEntry[]>('diag.error_log_v1', 'string', readEntries, {
  write: (entries) => (entries.length > 0 ? JSON.stringify(entries.map(storedForm)) : undefined),
})

export async function recordError(c: Container, entry: Omit<ErrorLogEntry, 'time'>) {
  const added = { ...entry, time: new Date(), message: redactErrorText(entry.message) }
  const entries = [added, ...c.read(errorLog)].slice(0, maxEntries)
  c.set(errorLog, entries)
  // `c.set` has kept the entries in memory, so they can be read even if storing them fails.
  await confirmSettingPersisted(errorLog.key, c.read(settingsStore).set(errorLog.key, errorLog.toStored(entries)!))
}

function storedForm({ time, channelId, channelName, message, reasonKey, reasonNumber }: ErrorLogEntry) {
  return { ts: time.toISOString(), cid: channelId, cname: channelName, msg: message, rk: reasonKey, ra: reasonNumber }
}

function readEntries(stored: string | undefined): ErrorLogEntry[] {
  if (!stored) return []
  try {
    const list: unknown = JSON.parse(stored)
    return Array.isArray(list) ? list.map(readEntry) : []
  } catch {
    return []
  }
}

function readEntry(json: unknown): ErrorLogEntry {
  const { ts = '', cid = null, cname = null, msg = '', rk, ra } = json as Record<string, unknown>
  const time = new Date(typed(ts, 'string'))
  return {
    time: Number.isNaN(time.getTime()) ? new Date() : time,
    channelId: cid === null ? null : typed(cid, 'number'),
    channelName: cname === null ? null : typed(cname, 'string'),
    message: redactErrorText(typed(msg, 'string')),
    ...(rk != null && { reasonKey: typed(rk, 'string') }),
    ...(ra != null && { reasonNumber: typed(ra, 'number') }),
  }
}

function typed<K extends 'string' | 'number'>(value: unknown, type: K) {
  if (typeof value !== type) throw new TypeError(`no ${type}`)
  return value as K extends 'string' ? string : number
}
