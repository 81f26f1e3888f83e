/*
 * Checks how an error log entry is worded, dated and keyed for the screen and for the clipboard.
 */
import { expect, test } from 'vitest'
import type { ErrorLogEntry } from '../../../../core/errors/error_log.ts'
import { entryKeys, entryText, errorSentence, shortTime } from './error_entries.ts'

/**
 * Month 2 is March, as Date counts months from zero. The date is built from local parts and
 * shortTime reads local parts, so "3/7 21:04" holds in whatever time zone the test runs.
 */
const entry = (more: Partial<ErrorLogEntry> = {}): ErrorLogEntry => ({
  time: new Date(2026, 2, 7, 21, 4, 5, 123),
  channelId: 7,
  channelName: 'News',
  message: 'HTTP 403',
  ...more,
})

test('users read a sentence in their language, helpers get the stored message', () => {
  const late = entry({ reasonKey: 'open_timed_out', reasonNumber: 12 })
  expect(errorSentence(late, 'en')).toBe('The stream did not start within 12 seconds')
  expect(errorSentence(late, 'fr')).toBe("Le flux n'a pas démarré en 12 secondes")
  expect(errorSentence(entry({ reasonKey: 'auth', reasonNumber: 403 }), 'fr')).toBe(
    'Le fournisseur a refusé les identifiants (HTTP 403)',
  )
  // A key that no table knows falls back to the stored message.
  expect(errorSentence(entry({ reasonKey: 'from_a_later_version' }), 'fr')).toBe('HTTP 403')
  expect(errorSentence(entry({ reasonKey: 'silent' }), 'es')).toBe('La transmisión dejó de enviar datos')
  expect(errorSentence(entry({ message: 'never heard of' }), 'ar')).toBe('never heard of')
  expect(shortTime(late.time)).toBe('3/7 21:04')
  expect(entryText(late)).toBe('[2026-03-07 21:04:05.123] News (id 7)\nHTTP 403')
  expect(entryText(entry({ channelId: null, channelName: null }))).toContain('] (no channel)\n')
})

test('an entry keeps its key when a newer one of the same moment comes', () => {
  const before = entryKeys([entry(), entry()])
  const after = entryKeys([entry(), entry(), entry()])
  expect(new Set(after).size).toBe(3)
  // The newest entry comes first, so slice(1) drops the newcomer and leaves the two older ones.
  expect(after.slice(1)).toEqual(before)
})
