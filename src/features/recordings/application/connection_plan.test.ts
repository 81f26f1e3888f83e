import { expect, test } from 'vitest'
import type { Recording, RecordingStatus } from '../../../database/records.ts'
import { planAnew, planConnections, returnedMinutes } from './connection_plan.ts'
import { programmeMarginMs, wakeLeadMs } from '../../library/application/recording.ts'

const at = (time: string) => new Date(`2026-03-07T${time.length > 5 ? time : `${time}:00`}Z`)
const clock = (time?: Date) => time?.toISOString().slice(11, 19)

/** A programme's recording lasts from half a minute before its start to five minutes after its end. */
const programme = (start: string, end: string) => ({
  startAt: at(start),
  wakeAt: new Date(at(start).getTime() - wakeLeadMs),
  endAt: new Date(at(end).getTime() + programmeMarginMs),
  programmeEndAt: at(end),
})

const recording = (id: number, start: string, end: string, status: RecordingStatus = 'pending') => {
  const { startAt, endAt, programmeEndAt } = programme(start, end)
  return { id, status, scheduledStartAt: startAt, scheduledEndAt: endAt, programmeEndAt, effectiveWakeAt: null }
}

for (const { name, limit = 1, active, from = '20:59:30', until = '22:05:00', handovers = [], conflicts = [] } of [
  { name: 'alone', active: [] },
  {
    name: 'after another',
    active: [recording(1, '20:00', '21:00')],
    from: '21:00:00',
    handovers: [[1, '21:00:00', undefined]],
  },
  {
    name: 'between two others',
    active: [recording(1, '20:00', '21:00'), recording(2, '22:00', '23:00')],
    from: '21:00:00',
    until: '22:00:00',
    handovers: [
      [1, '21:00:00', undefined],
      [2, undefined, '22:00:00'],
    ],
  },
  { name: 'a quarter of an hour after another', active: [recording(1, '20:00', '20:45')] },
  { name: 'after another, with room for both', limit: 2, active: [recording(1, '20:00', '21:00')] },
  { name: 'after another, without a known limit', limit: 0, active: [recording(1, '20:00', '21:00')] },
  {
    name: 'after two others, with room for one of them',
    limit: 2,
    active: [recording(1, '20:00', '21:00'), recording(2, '20:00', '21:00')],
    from: '21:00:00',
    handovers: [[1, '21:00:00', undefined]],
  },
  {
    name: 'between one that need not give way and one that has to',
    limit: 2,
    active: [recording(1, '20:00', '21:00'), recording(2, '21:30', '23:00'), recording(3, '22:00', '23:00')],
    until: '22:00:00',
    handovers: [[3, undefined, '22:00:00']],
  },
  { name: 'in the hour of another', active: [recording(1, '21:30', '22:30')], conflicts: [1] },
  {
    name: 'in the hour of two others, with room for one of them',
    limit: 2,
    active: [recording(1, '21:00', '22:00'), recording(2, '21:00', '22:00')],
    conflicts: [1],
  },
  {
    name: 'beside a long one and two short ones, with room for one at a time',
    limit: 2,
    active: [recording(1, '21:00', '21:20'), recording(2, '21:00', '22:00'), recording(3, '21:30', '22:00')],
    conflicts: [2],
  },
  {
    name: 'beside one that runs and one that could give way',
    limit: 2,
    active: [recording(1, '20:30', '21:30', 'running'), recording(2, '21:00', '22:00')],
    conflicts: [1, 2],
  },
  {
    name: 'in the last minutes of one that runs',
    active: [recording(1, '20:00', '21:00', 'running')],
    from: '21:00:00',
    handovers: [[1, '21:00:00', undefined]],
  },
  {
    name: 'beside two that never overlap',
    limit: 2,
    active: [recording(1, '20:45', '21:15'), recording(2, '21:30', '21:45')],
  },
] as const) {
  test(`a programme recorded ${name}`, () => {
    const plan = planConnections(programme('21:00', '22:00'), active as unknown as Recording[], limit)
    expect([clock(plan.window.wakeAt), clock(plan.window.endAt)]).toEqual([from, until])
    expect(plan.handovers.map(({ id, endAt, wakeAt }) => [id, clock(endAt), clock(wakeAt)])).toEqual(handovers)
    expect(plan.conflicts.map(({ id }) => id)).toEqual(conflicts)
  })
}

for (const { next, end } of [
  { next: [], end: '21:05:00' },
  { next: [recording(2, '21:00', '22:00')], end: undefined },
  { next: [recording(2, '21:03', '22:00')], end: '21:02:30' },
]) {
  test(`without the recording that had taken its last minutes, one ends ${end ?? 'as before'}`, () => {
    const cut = { ...recording(1, '20:00', '21:00', 'running'), scheduledEndAt: at('21:00') }
    const returned = returnedMinutes([cut, ...next] as unknown as Recording[], 1)
    expect(clock(returned.find(({ id }) => id === 1)?.endAt)).toBe(end)
  })
}

test.each([
  { first: '21:10', next: '22:00', ends: ['21:10:00', '22:05:00'] },
  { first: '22:00', next: '21:30', ends: ['22:05:00', '21:35:00'] },
])('one until $first ends at $ends.0 if the next one, until $next, has to wait', ({ first, next, ends }) => {
  const active = [recording(1, '20:00', first, 'running'), recording(2, '21:00', next)]
  const planned = planAnew(active as unknown as Recording[], 1)
  expect(planned.map(({ scheduledEndAt }) => clock(scheduledEndAt))).toEqual(ends)
})

test('of two that had given up their last minutes, one has them back where there is no room for both', () => {
  const cut = [1, 2].map((id) => ({ ...recording(id, '20:00', '21:00', 'running'), scheduledEndAt: at('21:00') }))
  const returned = returnedMinutes([...cut, recording(3, '21:00', '22:00')] as unknown as Recording[], 2)
  expect(returned.map(({ id, endAt }) => [id, clock(endAt)])).toEqual([[1, '21:05:00']])
})
