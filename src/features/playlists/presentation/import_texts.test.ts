import { expect, test } from 'vitest'
import { importFailureMessage } from '../../../core/errors/user_messages.ts'
import {
  M3uTooLargeException,
  M3uXtreamFallbackHint,
  XtreamNetworkException,
  XtreamServerException,
} from '../../catalogue/import_errors.ts'
import { ImportCancelled, noProgress, type PhaseProgress } from '../../catalogue/application/playlist_import.ts'
import { overallFraction, phaseStatusText } from './import_labels.ts'
import { relativeAgoText } from '../../../ui/relative_ago.ts'

const context = { language: 'en', connectTimeoutSeconds: 10, receiveTimeoutSeconds: 20 } as const

test.each([
  [new XtreamServerException(null, '', 'checkHost'), /^Provider responded with an error\. Check the host URL/],
  [new XtreamServerException(503, ''), 'Provider responded with HTTP 503. Try again later.'],
  [new M3uXtreamFallbackHint(403, ''), 'Provider responded with HTTP 403. Try again later.'],
  [new M3uTooLargeException(), /^We couldn't read the provider's response/],
  [new XtreamNetworkException('connectTimeout', ''), /within 10 seconds/],
  [new XtreamNetworkException('readTimeout', ''), /after 20 seconds/],
  [Object.assign(new Error('database is locked'), { errcode: 5 }), /^The database was busy/],
  [new TypeError('x is undefined'), 'Something went wrong validating these credentials.'],
])('%s', (failure, message) => {
  expect(importFailureMessage(failure, context)).toMatch(message)
})

test('other languages have sentences of their own', () => {
  expect(importFailureMessage(new XtreamServerException(503, ''), { ...context, language: 'fr' })).toBe(
    'Le serveur du fournisseur a renvoyé HTTP 503.',
  )
})

test.each<[Partial<PhaseProgress>, string]>([
  [{ status: 'pending' }, 'Waiting'],
  [{ status: 'running' }, 'Working…'],
  [{ status: 'running', step: 'downloading_epg_source:2:5' }, 'Downloading guide source 2 of 5'],
  [{ status: 'running', step: 'loading_movies' }, 'Loading movies'],
  [{ status: 'complete', count: 1 }, '1 movie imported'],
  [{ status: 'complete', count: 1234 }, '1,234 movies imported'],
  [{ status: 'failed' }, 'Failed'],
  [{ status: 'failed', error: new ImportCancelled() }, 'Cancelled'],
])('the line of a phase %j: %s', (progress, text) => {
  expect(phaseStatusText('movies', { status: 'pending', count: 0, ...progress }, context)).toBe(text)
})

test('a phase that runs counts by what it has done', () => {
  const complete = { status: 'complete', count: 80 } as const
  const running = { status: 'running', count: 0 } as const
  expect(overallFraction({ ...noProgress, channels: complete, movies: { ...running, done: 50, total: 200 } })).toBe(
    0.3125,
  )
  expect(overallFraction({ ...noProgress, channels: running })).toBe(0.125)
})

test('how long ago a playlist was refreshed', () => {
  const [second, minute, hour, day] = [1000, 60_000, 3_600_000, 86_400_000]
  const now = new Date()
  const ages = [-day, 59 * second, minute, hour - 1, hour, day - 1, day, 29 * day, 30 * day, 44 * day, 45 * day]
  expect(ages.map((age) => relativeAgoText(new Date(now.getTime() - age), 'en', now))).toEqual([
    'just now',
    'just now',
    '1m ago',
    '59m ago',
    '1h ago',
    '23h ago',
    '1d ago',
    '29d ago',
    '1mo ago',
    '1mo ago',
    '2mo ago',
  ])
})
