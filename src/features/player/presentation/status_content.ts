import { failureTable } from '../../../core/errors/failure_table.ts'
import { failureSentence, type StreamFailure } from '../../../core/errors/stream_failure.ts'
import type { Language } from '../../../core/translations/languages.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import {
  lastingFailure,
  noError,
  type PlayerMissingState,
  type PlayerState,
  type PlayerUnavailableState,
} from '../../playback/application/player_state.ts'
import { audioCodecLabel, unknownValue, videoCodecLabel } from '../../playback/application/stream_labels.ts'
import { codecLabelFromMime } from '../../playback/media_types.ts'
import { statusTexts } from './status_texts.ts'

/** The content of a status panel: why there is no picture, and what may help. */
export interface StatusContent {
  readonly title: string
  readonly message: string
  /** Codes and codecs for experts, in the same form in every language. */
  readonly detail?: string | null
  /** All that is known of a failure, for the user to copy and send to the provider. */
  readonly report?: string
  /** The first action gets the focus. */
  readonly actions: readonly StatusAction[]
  readonly footnote?: string
}

export interface StatusAction {
  readonly id: StatusActionId
  readonly label: string
}

export type StatusActionId =
  | 'retry'
  | 'replay'
  | 'back'
  | 'goToLive'
  | 'otherChannels'
  | 'copyError'
  | 'diagnostics'
  | 'playbackSettings'
  | 'editCredentials'
  | 'contactProvider'
  | 'stopCasting'

export interface Situation {
  readonly kind: PlaybackSource['kind']
  /** The text of the Back button, which names the page behind the player. */
  readonly backLabel: string
  readonly isOffline: boolean
  readonly hardwareDecoding: boolean
  /** True if the playlist's login is kept elsewhere, and can't be changed here. */
  readonly isManaged: boolean
  /** True while a recording runs on the same account. */
  readonly isRecording: boolean
  /** The name of a receiver that still plays what was sent there earlier. */
  readonly leftReceiver: string | null
}

/** True when there is no picture and none is about to come. */
export function lacksPicture(state: PlayerState): boolean {
  return lastingFailure(state) !== null || ['missing', 'unavailable', 'ended'].includes(state.phase)
}

/** The panel that covers the picture in this state. Null while the picture plays or soon will. */
export function statusContent(state: PlayerState, at: Situation, language: Language): StatusContent | null {
  const text = statusTexts(language)
  const offer = (...ids: (StatusActionId | false)[]) =>
    ids.flatMap((id) => (id ? [{ id, label: id === 'back' ? at.backLabel : text[id] }] : []))
  const failureContent = (failure: StreamFailure) => ({
    ...errorContent(failure, at, language),
    actions: offer(...errorButtons(failure, at)),
  })
  const failure = lastingFailure(state)
  if (failure) {
    const content = failureContent(failure)
    return state.phase === 'failed' ? content : { ...content, footnote: text.stillTrying }
  }
  switch (state.phase) {
    case 'missing':
      if (state.reason === 'providerGone') return failureContent({ ...noError, kind: 'gone' })
      return { ...missingTexts(state.reason, at, text), actions: offer(at.kind === 'live' && 'goToLive', 'back') }
    case 'unavailable':
      return {
        title: text.unplayable,
        message: unavailableMessage(state, at, text),
        detail: state.message,
        actions: offer('back', 'diagnostics'),
      }
    case 'ended':
      return {
        title: text.ended,
        message: text.endedMessage,
        actions: [...offer('replay'), { id: 'back', label: text.back }],
      }
    default:
      return null
  }
}

type Texts = ReturnType<typeof statusTexts>

function errorContent(error: StreamFailure, at: Situation, language: Language): Omit<StatusContent, 'actions'> {
  const text = statusTexts(language)
  const words = errorWords(error, at, text)
  if (error.kind === 'gone') return words
  const detail = errorDetail(error, text)
  const report = [detail, error.message].filter(Boolean).join('\n')
  const isUnclear = error.kind === 'webPage' || failureTable[error.kind].panel === 'stopped'
  return { ...words, detail: detail ?? (isUnclear ? failureSentence(error, language) : null), report }
}

function errorWords(error: StreamFailure, at: Situation, text: Texts): Pick<StatusContent, 'title' | 'message'> {
  const isLive = at.kind === 'live'
  const { panel } = failureTable[error.kind]
  switch (panel) {
    case 'connection':
      return at.kind === 'recording'
        ? { title: text.unreadable, message: text.unreadableMessage }
        : { title: text.unreachable, message: connectionMessage(error, at, text) }
    case 'format':
      return {
        title: isLive ? text.channelWontPlay : text.wontPlay,
        message: mayDecodeOtherwise(error, at) ? text.decodingOff : codecMessage(error, text),
      }
    case 'login':
      return { title: text.rejected, message: text.rejectedMessage }
    case 'limit':
      return { title: text.limited, message: limitMessage(error, at, text) }
    case 'refusal':
      return { title: text.refused, message: text.refusedMessage }
    case 'frozen':
      return { title: text.frozen, message: isLive ? text.channelFrozenMessage : text.frozenMessage }
    case 'missing':
      return missingTexts('providerGone', at, text)
    case 'stopped':
      return { title: text.stopped, message: text.stoppedMessage }
  }
}

/** The failure table's buttons, adapted to the situation. */
function errorButtons(error: StreamFailure, at: Situation): StatusActionId[] {
  const isLive = at.kind === 'live'
  const elsewhere = isLive ? 'otherChannels' : 'back'
  if (error.kind === 'gone' && !isLive) return ['back']
  if (error.kind === 'concurrent' && blamesReceiver(at)) return ['stopCasting', 'retry', elsewhere]
  return failureTable[error.kind].buttons.flatMap((button) => {
    switch (button) {
      case 'elsewhere':
        return mayDecodeOtherwise(error, at) ? 'playbackSettings' : elsewhere
      case 'login':
        return at.isManaged ? 'contactProvider' : 'editCredentials'
      default:
        return button
    }
  })
}

const blamesReceiver = ({ leftReceiver, isRecording }: Situation) => leftReceiver !== null && !isRecording

function limitMessage({ mayPass }: StreamFailure, at: Situation, text: Texts): string {
  if (at.isRecording) return text.recordingMessage
  if (at.leftReceiver !== null) return text.receiverMessage(at.leftReceiver)
  return mayPass ? text.countedMessage : text.limitedMessage
}

/** True when software decoding may help. It can't after `pictureLeftOut`: by then, all decoders have failed. */
const mayDecodeOtherwise = (error: StreamFailure, { hardwareDecoding }: Situation) =>
  error.formatSupport === 'handled' && error.kind !== 'pictureLeftOut' && hardwareDecoding && !isSound(error)

function connectionMessage(error: StreamFailure, { isOffline, kind }: Situation, text: Texts): string {
  if (isOffline) return text.offline
  // `unavailable` is an answer of the provider, so the internet works, whatever the probe said.
  const reachability = error.kind === 'unavailable' ? 'reachable' : error.reachability
  if (reachability !== 'unknown') return reachability === 'reachable' ? text.reachable : text.unreachableMessage
  return kind === 'live' ? text.channelSilent : text.silent
}

const isSound = ({ formatMime }: StreamFailure) => formatMime?.startsWith('audio/') ?? false

function codecMessage(error: StreamFailure, text: Texts): string {
  if (isSound(error)) return text.noSound
  if (error.kind === 'protected') return text.protected
  const isLarge = (error.formatWidth ?? 0) >= 3840
  switch (error.formatSupport) {
    case 'handled':
      return text.openingFailed
    case 'exceedsCapabilities':
      return isLarge ? text.tooLarge(sizeLabel(error) ?? '') : text.tooDemanding
    case 'unsupportedType':
    case 'unsupportedSubtype':
      return isLarge ? text.tooLarge(sizeLabel(error) ?? '') : text.unknownFormat
    case 'unknown':
      return text.unknownFormat
  }
}

function sizeLabel({ formatWidth, formatHeight }: StreamFailure): string | null {
  if ((formatWidth ?? 0) >= 3840) return '4K'
  return formatHeight === null ? null : `${formatHeight}p`
}

/** An engine's own code that only says that the server answered with a bad status. */
const badStatusCode = 2004

function errorDetail(error: StreamFailure, text: Texts): string | null {
  const { code, httpStatus, formatMime } = error
  const isStatus = httpStatus !== null && (code === null || code === badStatusCode)
  const codec = codecLabelFromMime(formatMime)
  const codecName = codec && (isSound(error) ? audioCodecLabel(codec) : videoCodecLabel(codec))
  const parts = [
    isStatus ? `HTTP ${httpStatus}` : code !== null && text.errorCode(code),
    codecName !== unknownValue && codecName,
    codec && !isSound(error) && sizeLabel(error),
  ]
  return parts.filter(Boolean).join(' · ') || null
}

function missingTexts(reason: PlayerMissingState['reason'], { kind }: Situation, text: Texts) {
  if (kind === 'live' && reason === 'providerGone') return { title: text.notSent, message: text.notSentMessage }
  const message = kind === 'live' ? text.channelGone : kind === 'recording' ? text.recordingGone : text.contentGone
  return { title: text.gone, message }
}

function unavailableMessage({ kind: reason }: PlayerUnavailableState, { kind }: Situation, text: Texts): string {
  switch (kind) {
    case 'catchup':
      return reason === 'missingXtreamStreamId' ? text.notReplayedYet : text.notReplayed
    case 'recording':
      return text.noFile
    default:
      return text.noAddress
  }
}
