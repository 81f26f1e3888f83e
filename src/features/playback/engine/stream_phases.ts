import { streamFailure, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { MediaChange, MediaEvent } from '../../../platform/contracts.ts'

const toleratedSecondsInVain = 4
/** A decoder that gives up within this time can't begin the stream. If it gives up later, the stream is damaged. */
const firstSeconds = 3

type Source = Extract<MediaEvent, { type: 'source' }>

interface AnyStream {
  /** The number of the stream's present player. Raising it makes the engine start a new player. */
  readonly player: number
  /** Whether the browser couldn't decode the source, so that the host converts it. */
  readonly isRefused: boolean
}

/** The provider is asked, and nobody knows yet what it sends. */
interface AskedStream extends AnyStream {
  readonly phase: 'asked'
  /** What has happened to the player that was started before the source was known, in case it is a transport stream. */
  readonly early: 'waits' | 'placed' | 'foundNothing' | PlayerFailed
  readonly wanted: MediaChange | null
}

/** The host makes another source ready. Meanwhile the picture of the previous source stays. */
interface ChangingStream extends AnyStream {
  readonly phase: 'changing'
  /** What the host is changing: the position, the tracks, or the way the stream is converted. */
  readonly change: MediaChange
  readonly aimSeconds: number | null
  /** What the user has chosen while the host was busy with `change`. The host does this next. */
  readonly wanted: MediaChange | null
}

/** The host has said what to play. */
interface SourceStream extends AnyStream {
  /** `starting`: the player is being made, or waits for the position to begin at. `over`: all has played. */
  readonly phase: 'starting' | 'shown' | 'over'
  readonly source: Source
  /** The position at which the picture is to begin. Null once it has begun, or if it may begin anywhere. */
  readonly aimSeconds: number | null
  /** The position in the film or programme when the `<video>`'s clock shows 0. */
  readonly zeroSeconds: number
  /**
   * What the stream's own clock shows when the `<video>`'s clock shows 0. Null if the stream didn't go through ffmpeg.
   */
  readonly clockSeconds: number | null
  /** Where the player of a file or HLS list was told to begin. */
  readonly startSeconds: number
  /** What comes after the buffered part of the stream. Before a failure is reported, the buffer plays to its end. */
  readonly rest: 'more' | 'nothing' | StreamFailure
  /** How long a file's player has been asking for data in vain. */
  readonly secondsInVain: number
}

/** The stream has failed. Its connection is closed, and no event changes anything any more. */
interface FailedStream extends AnyStream {
  readonly phase: 'failed'
  readonly failure: StreamFailure
}

export type StreamState = AskedStream | ChangingStream | SourceStream | FailedStream

interface PlayerFailed {
  readonly what: 'playerFailed'
  readonly failure: StreamFailure
  readonly at: Place
}

/** Where the picture is: `playedSeconds` by the clock of the `<video>`, `seconds` as a position in the film. */
export interface Place {
  readonly playedSeconds: number
  readonly seconds: number
  /** Whether the length is known, so that the host can begin at any position. */
  readonly isFilm: boolean
}

/** What can happen to a stream. `docs/stream_phases.md` draws the phases, and names who tells each event. */
export type StreamEvent =
  // Told by the host.
  | { readonly what: 'found'; readonly source: Source; readonly at: Place }
  | { readonly what: 'clocked'; readonly seconds: number }
  | { readonly what: 'broke'; readonly failure: StreamFailure }
  | { readonly what: 'allSent' }
  // Told by the user.
  | { readonly what: 'wanted'; readonly change: MediaChange; readonly at: Place }
  | { readonly what: 'aimed'; readonly seconds: number }
  // Told by the player.
  | { readonly what: 'placed' | 'played' | 'foundNothing' }
  | { readonly what: 'ranOut' | 'refused'; readonly at: Place }
  | PlayerFailed
  // Told by the engine, every second.
  | { readonly what: 'waited'; readonly isInVain: boolean }
  // Told by whatever makes it impossible to go on.
  | { readonly what: 'failed'; readonly failure: StreamFailure }

/**
 * The state of a new stream. Most are transport streams, so a player for those starts before the provider has answered.
 */
export function askedStream(address: string): StreamState {
  // An address with another file extension than ".ts" leads to no transport stream.
  const isOther = /\.(?!ts$)\w+$/i.test(URL.parse(address)?.pathname ?? '')
  return { phase: 'asked', player: isOther ? 0 : 1, isRefused: false, early: 'waits', wanted: null }
}

/** The state after an event. An event that means nothing in the present phase leaves the state as it is. */
export function nextStream(state: StreamState, event: StreamEvent): StreamState {
  if (state.phase === 'failed') return state
  switch (event.what) {
    case 'found':
      return found(state, event.source, event.at)
    case 'clocked': {
      if (!hasSource(state)) return state
      const { seconds: clockSeconds } = event
      return { ...state, clockSeconds, ...(state.source.durationSeconds !== null && { zeroSeconds: clockSeconds }) }
    }
    case 'broke':
      return hasSource(state) ? { ...state, rest: event.failure } : failed(state, event.failure)
    case 'allSent':
      return hasSource(state) && state.rest === 'more' ? { ...state, rest: 'nothing' } : state

    case 'wanted':
      if (hasSource(state)) return changing(state, event.change, event.at)
      return { ...state, wanted: { ...state.wanted, ...event.change } }
    case 'aimed':
      return state.phase === 'starting' ? { ...state, aimSeconds: event.seconds } : state

    case 'placed':
      if (state.phase === 'asked') return begunEarly(state, 'placed')
      if (state.phase !== 'starting') return state
      return isTransportStream(state)
        ? { ...state, phase: 'shown', aimSeconds: null }
        : { ...state, phase: 'shown', aimSeconds: null, zeroSeconds: 0, startSeconds: state.aimSeconds ?? 0 }
    case 'played': {
      if (!hasSource(state)) return state
      const phase = state.phase === 'over' ? 'shown' : state.phase
      return { ...state, phase, ...(state.source.form === 'file' && { rest: 'more' }) }
    }
    case 'foundNothing':
      if (state.phase === 'asked') return begunEarly(state, 'foundNothing')
      if (state.phase !== 'starting') return state
      if (state.rest === 'more') return withNextPlayer(state)
      // A film may be shorter than its file says, so that there is nothing at the wanted position.
      if (state.rest === 'nothing' && state.aimSeconds) return { ...state, phase: 'over', aimSeconds: null }
      return failed(state, failureOf(state) ?? streamFailure('ended', 'the stream ended before its first picture'))
    case 'ranOut': {
      if (!hasSource(state)) return state
      // A file or HLS list that runs out has played completely: its player requests missing parts again by itself.
      if (!isTransportStream(state) || state.rest === 'nothing') return { ...state, phase: 'over' }
      if (state.rest !== 'more') return failed(state, state.rest)
      return withNextPlayer({ ...state, zeroSeconds: state.zeroSeconds + event.at.playedSeconds })
    }
    case 'refused':
      return hasSource(state) ? refused(state, event.at) : state
    case 'playerFailed': {
      if (state.phase === 'asked') return begunEarly(state, event)
      if (!hasSource(state)) return state
      const { failure, at } = event
      const isDecoding = failure.kind === 'decode'
      // Some streams begin with a picture from which Chromium's decoder can't start, though ffmpeg can.
      const isStart = isTransportStream(state) && at.playedSeconds < firstSeconds
      // In a file, Chromium's decoder gives up at any damaged picture.
      const isFile = state.source.form === 'file'
      if (isDecoding && (isStart || isFile) && !state.isRefused) return refused(state, at)
      return failed(state, (!isDecoding && failureOf(state)) || failure)
    }

    case 'waited': {
      if (!hasSource(state)) return state
      const failure = failureOf(state)
      const secondsInVain = failure && event.isInVain ? state.secondsInVain + 1 : 0
      // The player of a file would request its data for ever, without reporting the failure.
      if (failure && state.source.form === 'file' && secondsInVain > toleratedSecondsInVain)
        return failed(state, failure)
      return secondsInVain === state.secondsInVain ? state : { ...state, secondsInVain }
    }
    case 'failed':
      return failed(state, event.failure)
  }
}

export const hasSource = (state: StreamState): state is SourceStream => 'source' in state

/** How the clock of the `<video>`, the stream's own clock and the position in the film belong together. */
export function clocksOf(state: StreamState): Pick<SourceStream, `${'aim' | 'zero' | 'clock' | 'start'}Seconds`> {
  if (hasSource(state)) return state
  const isChanging = state.phase === 'changing'
  return {
    aimSeconds: isChanging ? state.aimSeconds : null,
    zeroSeconds: isChanging ? state.change.atSeconds : 0,
    clockSeconds: null,
    startSeconds: 0,
  }
}

function found(state: AskedStream | ChangingStream | SourceStream, source: Source, at: Place): StreamState {
  const { player, isRefused } = state
  const { aimSeconds, zeroSeconds } = clocksOf(state)
  const isNew = !hasSource(state)
  const leftOutSeconds = state.phase === 'asked' ? (source.leftOutSeconds ?? 0) : 0
  const opened: SourceStream = {
    phase: 'starting',
    player,
    isRefused,
    source,
    aimSeconds,
    // When the host replaces the source of a stream that plays, the new one begins where the present player is.
    zeroSeconds: isNew ? zeroSeconds + leftOutSeconds : at.seconds,
    clockSeconds: null,
    startSeconds: 0,
    rest: 'more',
    secondsInVain: 0,
  }
  if (isNew && state.wanted) {
    return changing(opened, { ...state.wanted, atSeconds: state.wanted.atSeconds + leftOutSeconds }, at)
  }
  // In the middle of a film, the host has switched to ffmpeg by itself. It has to be told where ffmpeg should begin.
  if (!isNew && source.durationSeconds !== null && at.seconds > 0)
    return changing(opened, { atSeconds: at.seconds }, at)
  if (state.phase !== 'asked' || state.player === 0 || source.form !== 'transportStream') return withNextPlayer(opened)
  // The player that was started early may already have reported something, which counts from now on.
  if (state.early === 'waits') return opened
  return nextStream(opened, typeof state.early === 'string' ? { what: state.early } : state.early)
}

/** Notes what the player that was started early has reported. After a failure, its other reports don't count. */
const begunEarly = (state: AskedStream, early: AskedStream['early']): AskedStream =>
  typeof state.early === 'object' ? state : { ...state, early }

const changing = (state: SourceStream, change: MediaChange, { isFilm }: Place): ChangingStream => ({
  phase: 'changing',
  player: state.player,
  isRefused: state.isRefused || change.isRefused === true,
  change,
  aimSeconds: isFilm ? change.atSeconds : null,
  wanted: null,
})

const refused = (state: SourceStream, at: Place) => changing(state, { atSeconds: at.seconds, isRefused: true }, at)

/** Starts a new player for what follows, since the tracks or their codecs have changed. */
const withNextPlayer = (state: SourceStream): SourceStream => ({
  ...state,
  phase: 'starting',
  player: state.player + 1,
  startSeconds: 0,
})

const failed = ({ player, isRefused }: AnyStream, failure: StreamFailure): FailedStream => ({
  phase: 'failed',
  player,
  isRefused,
  failure,
})

const isTransportStream = ({ source }: SourceStream) => source.form === 'transportStream'
const failureOf = ({ rest }: SourceStream) => (typeof rest === 'string' ? null : rest)
