/** What stands behind a 12-hour time before noon, and from noon on. */
export type DayPeriodLabels = readonly [morning: string, afternoon: string]

/** The local time of day: "19:30" or "7:30 PM"; compact "7:30pm", where the label is in Latin letters. */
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
