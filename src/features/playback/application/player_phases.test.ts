import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { nextState, type PlayerEvent } from './player_phases.ts'
import { noError, type PlayerState } from './player_state.ts'

const picture = { contentId: 1, aspect: 'fit' } as const
const place = { ...picture, positionMs: 0, durationMs: null }
const failure = { error: noError, slow: false, attempt: 1, dueAt: new Date(0) }

const states: { [Phase in PlayerState['phase']]: Extract<PlayerState, { phase: Phase }> } = {
  initial: { phase: 'initial' },
  opening: { phase: 'opening', ...picture, slowRetry: false, lastError: noError },
  playing: { phase: 'playing', ...place },
  paused: { phase: 'paused', ...place },
  stalled: { phase: 'stalled', ...place },
  retrying: { phase: 'retrying', ...picture, ...failure },
  failed: { phase: 'failed', contentId: 1, error: noError },
  missing: { phase: 'missing', contentId: 1, reason: 'missingRow' },
  unavailable: { phase: 'unavailable', contentId: 1, message: '', kind: 'other' },
  ended: { phase: 'ended', ...picture },
  idle: { phase: 'idle' },
}

const events: { [What in PlayerEvent['what']]: Omit<PlayerEvent & { what: What }, 'what'> } = {
  opened: { picture },
  tookOver: { picture: place },
  stoodBy: { picture: place },
  stopped: {},
  began: { times: place },
  paused: {},
  resumed: {},
  moved: { positionMs: 2000 },
  ended: {},
  stalled: {},
  lost: { nextTry: failure },
  retried: {},
  failed: { error: noError },
  notPlayable: { reason: { message: '', kind: 'other' } },
  notFound: { content: { contentId: 1, reason: 'missingRow' } },
  measured: { durationMs: 9000 },
  aspectChosen: { aspect: 'fill' },
  networkProbed: { reachability: 'reachable' },
}

const page = readFileSync(new URL('../../../../docs/player_phases.md', import.meta.url), 'utf8')
const rows = [...page.matchAll(/^\| `(\w+)` \| (.*?) \| (\w*)/gm)].map(([, what, from, to]) => ({ what, from, to }))

test('the page on the phases names every event', () => {
  expect(rows.map(({ what }) => what)).toEqual(Object.keys(events))
})

test.each(rows)('$what leads from $from to $to, and nowhere else', ({ what, from, to }) => {
  const event = { what, ...events[what as PlayerEvent['what']] } as PlayerEvent
  const reached = Object.entries(states).map(([phase, state]) => [phase, nextState(state, event).phase])
  const isMeant = (phase: string) => from === 'any' || from!.split(', ').includes(phase)
  expect(reached).toEqual(Object.keys(states).map((phase) => [phase, isMeant(phase) ? to : phase]))
})
