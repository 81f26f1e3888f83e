import { expect, test } from 'vitest'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { lastEpgRefresh, storeEpgRefreshTimings } from './epg_refresh_timings.ts'

const none = {
  downloadMs: 0,
  parseMs: 0,
  dbWriteMs: 0,
  totalMs: 0,
  programmesWritten: 0,
  channelsMatched: 0,
  success: false,
  completedAt: '',
}

test('the timings are read as they were stored', async () => {
  const settings = await fixtureSettings()
  const timings = { ...none, totalMs: 1200, success: true, completedAt: '2026-03-07T21:04:05.000Z' }
  await storeEpgRefreshTimings(settings, timings)
  expect(lastEpgRefresh.readFrom(settings)).toEqual(timings)
})

test.each([
  ['{}', none],
  ['{"totalMs":5,"more":1}', { ...none, totalMs: 5, more: 1 }],
  ['{"totalMs":"5"}', null],
  ['[]', null],
  ['null', null],
  ['{"tot', null],
  ['', null],
])('a stored %s is no failure', async (stored, timings) => {
  expect(lastEpgRefresh.readFrom(await fixtureSettings({ [lastEpgRefresh.key]: stored }))).toEqual(timings)
})
