/*
 * Tests `nextStream` in two ways. First it reads the table in `docs/stream_phases.md` and applies
 * each row to a sample state of every phase, so that page and code can't drift apart unnoticed.
 * Then it runs sequences of events from `askedStream` on, and checks what a phase alone doesn't
 * tell: player numbers, clocks, and choices that wait for the host. Both halves vary the same few
 * sample values by spreading them.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { streamFailure } from '../../../core/errors/stream_failure.ts'
import { OpenStream } from './open_stream.ts'
import { askedStream, clocksOf, nextStream, type StreamEvent, type StreamState } from './stream_phases.ts'

const live = { type: 'source', form: 'transportStream', durationSeconds: null, audio: null, subtitle: null } as const
const film = { ...live, durationSeconds: 5400 }
const failure = streamFailure('network', 'the connection broke')
const undecodable = streamFailure('decode', 'no decoder')
/**
 * 60 seconds lie beyond the 3 within which a decoder's failure counts as a bad start. Cases about
 * the start set `playedSeconds` lower.
 */
const at = { playedSeconds: 60, seconds: 60, isFilm: false }
const common = { player: 1, isRefused: false }
const clocks = { aimSeconds: null, zeroSeconds: 0, clockSeconds: null, startSeconds: 0 }
const opened = { ...common, ...clocks, source: live, rest: 'more', secondsInVain: 0 } as const

/**
 * The mapped type demands an entry for each phase, so a new phase can't be left out of the tests.
 */
const states: { [Phase in StreamState['phase']]: StreamState & { phase: Phase } } = {
  asked: { phase: 'asked', ...common, early: 'waits', wanted: null },
  changing: { phase: 'changing', ...common, change: { atSeconds: 60 }, aimSeconds: null, wanted: null },
  starting: { phase: 'starting', ...opened },
  shown: { phase: 'shown', ...opened },
  over: { phase: 'over', ...opened },
  failed: { phase: 'failed', ...common, failure },
}

const events: { [What in StreamEvent['what']]: Omit<StreamEvent & { what: What }, 'what'> } = {
  found: { source: live, at },
  clocked: { seconds: 60 },
  broke: { failure },
  allSent: {},
  wanted: { change: { audio: 'audio:1', atSeconds: 60 }, at },
  aimed: { seconds: 60 },
  placed: {},
  played: {},
  foundNothing: {},
  ranOut: { at },
  refused: { at },
  playerFailed: { failure, at },
  waited: { isInVain: true },
  failed: { failure },
}

/**
 * For each text in the "if" column of `docs/stream_phases.md`: the event or state that fits it. Fields that a state
 * doesn't have are left out.
 */
const conditions: Record<string, { state?: object; event?: object }> = {
  '': {},
  'a choice was made meanwhile': { state: { wanted: { atSeconds: 90 } } },
  'it is a film, in its middle': { event: { source: film } },
  'nothing follows': { state: { rest: 'nothing' } },
  'nothing follows a place in a film': { state: { rest: 'nothing', aimSeconds: 60 } },
  'the rest has failed': { state: { rest: failure } },
  "the first pictures can't be decoded": { event: { failure: undecodable, at: { ...at, playedSeconds: 0 } } },
  "a picture of a file can't be decoded": {
    state: { source: { ...live, form: 'file' } },
    event: { failure: undecodable },
  },
  "a file's player asks in vain": { state: { source: { ...live, form: 'file' }, rest: failure, secondsInVain: 4 } },
}

const page = readFileSync(new URL('../../../../docs/stream_phases.md', import.meta.url), 'utf8')
/**
 * A row like "| `aimed` | | starting | shown |" would give the event `aimed`, an empty condition,
 * the phases it leads from and the phase it leads to.
 */
const rows = [...page.matchAll(/^\| `(\w+)` \| (.*?) ?\| (.*?) \| (\w*)/gm)].map(([, what, given, from, to]) => ({
  what: what as StreamEvent['what'],
  given: given!,
  leadsFrom: (phase: string) => from === 'any' || from!.split(', ').includes(phase),
  to,
}))

test('the page on the phases names every event', () => {
  // `toEqual` compares the order too, so `events` has to list its keys in the order in which the
  // page first names them.
  expect([...new Set(rows.map(({ what }) => what))]).toEqual(Object.keys(events))
})

test.each(rows)('$what, $given: leads to $to from where the page says, and nowhere else', (row) => {
  const { state: change = {}, event: more } = conditions[row.given]!
  const event = { what: row.what, ...events[row.what], ...more } as StreamEvent
  // The first row of an event serves as its general rule, for phases that the tested row doesn't
  // lead from.
  const otherwise = rows.find(({ what }) => what === row.what)!
  for (const [phase, state] of Object.entries(states)) {
    // A field must not be added to a state that lacks it: `hasSource` looks just for the key
    // `source`, and would take an `asked` state with that key for one that has its source.
    const known = Object.fromEntries(Object.entries(change).filter(([key]) => key in state))
    const rule = [row, otherwise].find(({ leadsFrom }) => leadsFrom(phase))
    // If neither row leads from this phase, the event must leave the phase as it is. The phase
    // stands on both sides so that a failed comparison shows which one it was.
    expect([phase, nextStream({ ...state, ...known }, event).phase]).toEqual([phase, rule?.to ?? phase])
  }
})

const after = (address: string, ...all: StreamEvent[]) => all.reduce(nextStream, askedStream(address))
const isFound = { what: 'found', source: live, at: { ...at, playedSeconds: 0 } } as const
const cannotBegin = { what: 'playerFailed', failure: undecodable, at: { ...at, playedSeconds: 0 } } as const

test.each<[string, StreamEvent[], Partial<StreamState>]>([
  ['has its place already', [{ what: 'placed' }], { phase: 'shown', player: 1 }],
  ['has found only the end of the first tracks', [{ what: 'foundNothing' }], { phase: 'starting', player: 2 }],
  ["can't decode the start", [cannotBegin], { phase: 'changing', isRefused: true }],
  ["can't decode the start, though that is in its place", [cannotBegin, { what: 'placed' }], { phase: 'changing' }],
])('the player that began before the host knew the stream %s', (_, early, expected) => {
  // The early reports are kept in `early` and take effect with `found`. A failure there isn't
  // overwritten by a later `placed`, which is why the last case still ends in `changing`.
  expect(after('http://tv.test/1.ts', ...early, isFound)).toMatchObject(expected)
  const hls = { ...isFound, source: { ...live, form: 'hls' } } as const
  // For an HLS list the early player was of the wrong kind, so its reports are dropped, even a
  // decoding failure, and player 2 starts.
  expect(after('http://tv.test/1.ts', ...early, hls)).toMatchObject({ phase: 'starting', player: 2, isRefused: false })
})

test('what the browser refuses is converted once, and fails if that is no better', () => {
  const cannotDecode = { what: 'playerFailed', failure: undecodable, at: { ...at, playedSeconds: 1 } } as const
  // The failure after 1 second is within the first 3, so the host is asked to convert. `isRefused`
  // outlasts the second `found`, and so the next decoding failure ends the stream instead of
  // asking again.
  const converted = after('http://tv.test/1.ts', isFound, cannotDecode, isFound)
  expect(converted).toMatchObject({ phase: 'starting', isRefused: true })
  expect(nextStream(converted, cannotDecode)).toMatchObject({ phase: 'failed', failure: undecodable })
})

test('a film goes on at the chosen place, though ffmpeg begins some seconds before it', () => {
  const inFilm = { playedSeconds: 10, seconds: 10, isFilm: true }
  const found = { what: 'found', source: film, at: inFilm } as const
  // The address ends in ".mkv", so no player starts early, and the first `found` starts player 1.
  // The choice then sets the aim to 600, which the second `found` carries over into the new
  // source.
  const sought = after('http://tv.test/1.mkv', found, { what: 'wanted', change: { atSeconds: 600 }, at: inFilm }, found)
  const started = nextStream(sought, { what: 'clocked', seconds: 595 })
  // The `<video>` shows 0 at second 595 of the film, so the picture has to begin 5 seconds into
  // what the host sends. Once it is placed the aim is gone, but the zero point stays.
  expect(clocksOf(started)).toMatchObject({ aimSeconds: 600, zeroSeconds: 595, clockSeconds: 595 })
  expect(nextStream(started, { what: 'placed' })).toMatchObject({ phase: 'shown', aimSeconds: null, zeroSeconds: 595 })
})

test('what was left out of a stream counts in its position, also when a track was chosen before the host knew it', () => {
  const found = { ...isFound, source: { ...live, leftOutSeconds: 30 } }
  const chosen = { what: 'wanted', change: { audio: 'audio:1', atSeconds: 0 }, at: isFound.at } as const
  expect(clocksOf(after('http://tv.test/1.ts', found)).zeroSeconds).toBe(30)
  // The first `found` adds the 30 seconds to the waiting choice, which makes it 0 + 30. The second
  // comes in the phase `changing` and must not add them again, or the result would be 60.
  expect(clocksOf(after('http://tv.test/1.ts', chosen, found, found)).zeroSeconds).toBe(30)
  const convertedAnew = { ...found, at: { playedSeconds: 10, seconds: 40, isFilm: false } }
  // The source of a playing stream is replaced here, so the new zero point is the present
  // position, 40, and the 30 left out are already part of it.
  expect(clocksOf(after('http://tv.test/1.ts', found, convertedAnew)).zeroSeconds).toBe(40)
})

test('choices made while the host is busy hold at once, and go to it together', () => {
  const stream = new OpenStream('http://tv.test/1.ts')
  stream.source = live
  const choose = (change: object) => {
    stream.state = nextStream(stream.state, { what: 'wanted', change: { atSeconds: 60, ...change }, at })
  }
  stream.state = nextStream(stream.state, isFound)
  choose({ subtitle: 'subtitle:0' })
  expect(stream.selection.subtitle).toBe('subtitle:0')
  // An explicit null has to win over the `subtitle:0` that the host is still busy with. The next
  // choice, of a sound track, is merged into the same `wanted` and must not lose it.
  choose({ subtitle: null })
  choose({ audio: 'audio:1' })
  expect(stream.selection).toMatchObject({ subtitle: null, audio: 'audio:1' })
  // The host is done with the first change, so the collected choices become the next one and
  // `wanted` is empty again.
  stream.state = nextStream(stream.state, isFound)
  expect(stream.state).toMatchObject({
    phase: 'changing',
    change: { subtitle: null, audio: 'audio:1', atSeconds: 60 },
    wanted: null,
  })
})
