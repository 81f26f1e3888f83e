import { expect, test } from 'vitest'
import type { Recording } from '../../../database/records.ts'
import { beginsAt, recordingsSummary, recordingStateText } from './recording_texts.ts'

const recording = (more: Partial<Recording>) =>
  ({ status: 'completed', errorMessage: null, fileSizeBytes: 0, filePath: 'recordings/1.ts', ...more }) as Recording

const many = (count: number, more: Partial<Recording> = {}) => Array.from({ length: count }, () => recording(more))

test.each([
  [0, 'en', null],
  [1, 'en', '1 saved'],
  [2, 'en', '2 saved'],
  [1000, 'en', '1,000 saved'],
  [1, 'fr', '1 conservé'],
  [3, 'fr', '3 conservés'],
  [1, 'es', '1 guardada'],
  [2, 'ar', 'تسجيلان محفوظان'],
  [3, 'ar', '3 تسجيلات محفوظة'],
  [11, 'ar', '11 تسجيلاً محفوظاً'],
  [100, 'ar', '100 تسجيل محفوظ'],
] as const)('%i saved recordings in "%s"', (count, language, text) => {
  expect(recordingsSummary(many(count), language)).toBe(text)
})

test('the summary of what records, what is saved, and how much room all of it takes', () => {
  const GB = 1024 ** 3
  const list = [...many(3, { fileSizeBytes: 0.5 * GB }), ...many(1, { status: 'running' })]
  expect(recordingsSummary(list, 'en')).toBe('1 recording in progress · 3 saved · 1.5 GB on disk')
  const failed = recording({ status: 'failed', fileSizeBytes: 2048 })
  expect(recordingsSummary([failed], 'es')).toBe('Sin grabaciones guardadas · 2,0 KB en el disco')
  expect(recordingsSummary(many(2, { status: 'pending' }), 'en')).toBeNull()
})

test.each([
  [{}, 'Completed'],
  [{ errorMessage: 'partial_gap' }, 'Partly recorded — part is missing'],
  [{ errorMessage: 'something new' }, 'Completed'],
  [{ status: 'running', errorMessage: 'partial_gap' }, 'Recording…'],
  [{ status: 'cancelled' }, 'Cancelled'],
  [{ status: 'cancelled', usableMedia: true }, 'Cancelled — you can still watch what was recorded'],
  [{ status: 'failed' }, 'Failed'],
  [{ status: 'failed', errorMessage: 'missed_window' }, 'Missed — the device was off or asleep'],
  [{ status: 'failed', errorMessage: 'failure_storage' }, "Failed · Couldn't save to storage"],
  [
    { status: 'failed', errorMessage: 'failure_storage', usableMedia: true },
    'Partly saved — a storage problem cut it short, but you can still watch what was recorded',
  ],
  [{ status: 'failed', errorMessage: 'failure_connection', usableMedia: true }, "Failed · Couldn't reach the provider"],
  [{ status: 'failed', errorMessage: 'Connection timeout' }, 'Failed · The provider took too long to answer'],
  [{ status: 'failed', errorMessage: 'HTTP 403' }, 'Failed · HTTP 403'],
] as [Partial<Recording>, string][])('%o reads as "%s"', (state, text) => {
  expect(recordingStateText(recording(state), 'en')).toBe(text)
})

test.each([
  ['one to come', null, '20:15:00'],
  ['one that was begun in time', '20:14:30', '20:15:00'],
  ['one that was begun late', '20:40:10', '20:40:10'],
])('%s was on from its real beginning', (_, started, from) => {
  const at = (time: string) => new Date(`2026-03-07T${time}Z`)
  const times = { scheduledStartAt: at('20:15:00'), startedAt: started && at(started) }
  expect(beginsAt(recording(times as Partial<Recording>))).toEqual(at(from))
})
