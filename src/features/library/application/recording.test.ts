import { expect, test } from 'vitest'
import type { Recording } from '../../../database/records.ts'
import { effectiveEndAt, isOverAt } from './recording.ts'

const at = (time: string) => new Date(`2026-03-07T${time}:00Z`)
const plain = {
  scheduledStartAt: at('20:00'),
  scheduledEndAt: at('21:05'),
  programId: null,
  programmeEndAt: null,
  missedWindowCutoffAt: null,
} as Recording

for (const { name, recording, end } of [
  { name: 'without a programme', recording: {}, end: '21:05' },
  { name: 'of a programme', recording: { programId: 1, programmeEndAt: at('21:00') }, end: '21:00' },
  {
    name: 'begun after its programme',
    recording: { programId: 1, programmeEndAt: at('21:00'), scheduledStartAt: at('21:02') },
    end: '21:05',
  },
  { name: 'of a programme that is gone', recording: { programId: 1 }, end: '21:00' },
  { name: 'of an older version', recording: { programId: 1, missedWindowCutoffAt: at('20:30') }, end: '20:30' },
]) {
  test(`a recording ${name} can start until ${end}`, () => {
    const whole = { ...plain, ...recording }
    expect(effectiveEndAt(whole)).toEqual(at(end))
    expect(isOverAt(whole, at(end))).toBe(true)
  })
}
