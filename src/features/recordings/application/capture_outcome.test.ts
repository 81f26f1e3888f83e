import { expect, test } from 'vitest'
import { outcomeOf, type CaptureEnd } from './capture_outcome.ts'

const empty: CaptureEnd = { endedBy: null, bytes: 0, failure: null, whyPartial: null, whyEmpty: null }

test.each<[string, Partial<CaptureEnd>, usableBytes: number, outcome: ReturnType<typeof outcomeOf>]>([
  ['that lasts until its end', { bytes: 9 }, 9, ['completed', null]],
  ['that lacks a part', { bytes: 9, whyPartial: 'partial_gap' }, 9, ['completed', 'partial_gap']],
  ['that the user stops', { endedBy: 'stop', bytes: 9 }, 9, ['completed', null]],
  ['that the user cancels', { endedBy: 'cancel', bytes: 9 }, 9, ['cancelled', null]],
  ['stopped before the provider answers', { endedBy: 'stop' }, 0, ['cancelled', null]],
  ['stopped after a refusal', { endedBy: 'stop', whyEmpty: 'failure_connection' }, 0, ['failed', 'failure_connection']],
  ['stopped with a damaged file', { endedBy: 'stop', bytes: 9 }, 0, ['failed', 'failure_unusable_media']],
  ['without any answer until its end', {}, 0, ['failed', 'failure_unusable_media']],
  ['cancelled on a full disk', { endedBy: 'cancel', failure: 'failure_storage' }, 9, ['failed', 'failure_storage']],
])('a recording %s', (_, end, usableBytes, outcome) => {
  expect(outcomeOf({ ...empty, ...end }, usableBytes)).toEqual(outcome)
})
