/** The words behind a 12-hour time: "AM" and "PM" in English. */
export type DayPeriodLabels = readonly [morning: string, afternoon: string]

/** The local time of day: "19:30" or "7:30 PM". `compact` gives "7:30pm", if the label is in Latin letters. */
export function formatClockTime(
  time: Date,
  use24Hour: boolean,
  labels: DayPeriodLabels = ['AM', 'PM'],
  compact = false,
): string {
  const hours = time.getHours()
  const minutes = String(time.getMinutes()).padStart(2, '0')
  if (use24Hour) return `${String(hours).padStart(2, '0')}:${minutes}`
  const label = labels[hours < 12 ? 0 : 1]
  const clock = `${hours % 12 || 12}:${minutes}`
  return compact && /^[A-Za-z]+$/.test(label) ? clock + label.toLowerCase() : `${clock} ${label}`
}

/** The local date and time in ISO form, without a time zone: "2026-03-07T21:04:05.123". */
export const localIsoTime = (time: Date) =>
  new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, -1)

const hourSeconds = 3600

/**
 * A place in a film, or its duration: "4:05", "1:30:00". If `referenceMs`, the film's whole duration, is an hour or
 * more, the hours are always shown: "0:04:05".
 */
export function formatClockDuration(durationMs: number, referenceMs = durationMs): string {
  const all = Math.max(Math.trunc(durationMs / 1000), 0)
  const [hours, minutes, seconds] = [Math.floor(all / hourSeconds), Math.floor(all / 60) % 60, all % 60]
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  const hasHours = Math.max(durationMs, referenceMs) >= hourSeconds * 1000
  return hasHours ? `${hours}:${twoDigits(minutes)}:${twoDigits(seconds)}` : `${minutes}:${twoDigits(seconds)}`
}
