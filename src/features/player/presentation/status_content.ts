import type { Language } from '../../../core/translations/languages.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import type { PlayerError } from '../../playback/application/player_error.ts'
import {
  lastingFailure,
  type PlayerMissingState,
  type PlayerState,
  type PlayerUnavailableState,
} from '../../playback/application/player_state.ts'
import { failureSentence } from '../../playback/application/failure_sentence.ts'
import { audioCodecLabel, unknownValue, videoCodecLabel } from '../../playback/application/stream_labels.ts'
import { codecLabelFromMime } from '../../playback/media_types.ts'
import { statusTexts } from './status_texts.ts'

/** Why there is no picture, and what helps. */
export interface StatusContent {
  readonly title: string
  readonly message: string
  /** For those who know: codes and codecs, in the same form in every language. */
  readonly detail?: string | null
  /** For the provider: all that is known of a failure. */
  readonly report?: string
  /** The first one gets the focus. */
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
  /** Where Back leads. */
  readonly backLabel: string
  readonly isOffline: boolean
  readonly hardwareDecoding: boolean
  /** The playlist's login is kept elsewhere and can't be changed here. */
  readonly isManaged: boolean
  /** Something of the same account is recorded. */
  readonly isRecording: boolean
  /** The name of one that still plays what was sent there earlier. */
  readonly leftReceiver: string | null
}

/** There is no picture, and soon won't be. */
export function lacksPicture(state: PlayerState): boolean {
  return lastingFailure(state) !== null || ['missing', 'unavailable', 'ended'].includes(state.phase)
}

/** What covers the picture in this state; nothing while it plays or soon will. */
export function statusContent(state: PlayerState, at: Situation, language: Language): StatusContent | null {
  const text = statusTexts(language)
  const offer = (...ids: (StatusActionId | false)[]) =>
    ids.flatMap((id) => (id ? [{ id, label: id === 'back' ? at.backLabel : text[id] }] : []))
  const isLive = at.kind === 'live'
  const missingContent = (reason: PlayerMissingState['reason']) => ({
    ...missingTexts(reason, at, text),
    actions: offer(isLive && reason === 'providerGone' && 'retry', isLive && 'goToLive', 'back'),
  })
  const failure = lastingFailure(state)
  if (failure) {
    const content = failure.gone ? missingContent('providerGone') : errorContent(failure, at, language, offer)
    return state.phase === 'failed' ? content : { ...content, footnote: text.stillTrying }
  }
  switch (state.phase) {
    case 'missing':
      return missingContent(state.reason)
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
type Offer = (...ids: (StatusActionId | false)[]) => StatusAction[]

function errorContent(error: PlayerError, at: Situation, language: Language, offer: Offer): StatusContent {
  const text = statusTexts(language)
  const detail = errorDetail(error, text)
  const report = [detail, error.message].filter(Boolean).join('\n')
  const isUnclear = error.kind === 'generic' || error.kind === 'audioUnsupported'
  return {
    ...errorWords(error, at, text, offer),
    detail: detail ?? (isUnclear ? failureSentence(error.message, language) : null),
    report,
  }
}

function errorWords(error: PlayerError, at: Situation, text: Texts, offer: Offer) {
  const isLive = at.kind === 'live'
  const elsewhere = isLive ? 'otherChannels' : 'back'
  switch (error.kind) {
    case 'connectionFailure':
    case 'streamStall':
      return {
        ...(at.kind === 'recording'
          ? { title: text.unreadable, message: text.unreadableMessage }
          : { title: text.unreachable, message: connectionMessage(error, at, text) }),
        actions: offer('retry', elsewhere, 'diagnostics'),
      }
    case 'codecUnsupported': {
      const mayHelp = error.formatSupport === 'handled' && !error.fromDroppedTrack && at.hardwareDecoding
      const suggestsSettings = mayHelp && !isSound(error)
      return {
        title: isLive ? text.channelWontPlay : text.wontPlay,
        message: suggestsSettings ? text.decodingOff : codecMessage(error, text),
        actions: offer('retry', suggestsSettings ? 'playbackSettings' : elsewhere, 'copyError'),
      }
    }
    case 'authFailure':
      return {
        title: text.rejected,
        message: text.rejectedMessage,
        actions: offer(at.isManaged ? 'contactProvider' : 'editCredentials', 'retry', 'diagnostics'),
      }
    case 'concurrentLimit':
      if (at.leftReceiver !== null && !at.isRecording) {
        const message = text.receiverMessage(at.leftReceiver)
        return { title: text.limited, message, actions: offer('stopCasting', 'retry', elsewhere) }
      }
      return {
        title: text.limited,
        message: at.isRecording ? text.recordingMessage : error.mayPass ? text.countedMessage : text.limitedMessage,
        actions: offer('retry', elsewhere, 'diagnostics'),
      }
    case 'refused':
      return {
        title: text.refused,
        message: text.refusedMessage,
        actions: offer('retry', elsewhere, 'diagnostics'),
      }
    case 'pictureFrozen':
      return {
        title: text.frozen,
        message: isLive ? text.channelFrozenMessage : text.frozenMessage,
        actions: offer('retry', elsewhere, 'diagnostics'),
      }
    case 'generic':
    case 'audioUnsupported':
      return {
        title: text.stopped,
        message: text.stoppedMessage,
        actions: offer('retry', 'copyError', 'diagnostics'),
      }
  }
}

function connectionMessage({ reachability }: PlayerError, { isOffline, kind }: Situation, text: Texts): string {
  if (isOffline) return text.offline
  if (reachability !== 'unknown') return reachability === 'reachable' ? text.reachable : text.unreachableMessage
  return kind === 'live' ? text.channelSilent : text.silent
}

const isSound = ({ formatMime }: PlayerError) => formatMime?.startsWith('audio/') ?? false

function codecMessage(error: PlayerError, text: Texts): string {
  if (isSound(error)) return text.noSound
  const isLarge = (error.formatWidth ?? 0) >= 3840
  switch (error.formatSupport) {
    case 'handled':
      return text.openingFailed
    case 'drm':
      return text.protected
    case 'exceedsCapabilities':
      return isLarge ? text.tooLarge(sizeLabel(error) ?? '') : text.tooDemanding
    case 'unsupportedType':
    case 'unsupportedSubtype':
      return isLarge ? text.tooLarge(sizeLabel(error) ?? '') : text.unknownFormat
    case 'unknown':
      return text.unknownFormat
  }
}

function sizeLabel({ formatWidth, formatHeight }: PlayerError): string | null {
  if ((formatWidth ?? 0) >= 3840) return '4K'
  return formatHeight === null ? null : `${formatHeight}p`
}

/** An engine's own code that only says that the server answered with a bad status. */
const badStatusCode = 2004

function errorDetail(error: PlayerError, text: Texts): string | null {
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
