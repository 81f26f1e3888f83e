import { hardwareDecodeSetting } from '../../../core/settings/app_settings.ts'
import { provider } from '../../../core/state/container.ts'
import { useWatch } from '../../../core/state/react.tsx'
import { networkHealth } from '../../../platform/services.ts'
import { useLanguage } from '../../../ui/language.ts'
import { isPlaylistRecording } from '../../library/application/recording_list.ts'
import { playlistOf, type PlaybackSource } from '../../playback/application/playback_source.ts'
import { isCasting, leftReceiver } from '../../playback/application/casting.ts'
import { lastingFailure } from '../../playback/application/player_state.ts'
import { paneState } from '../../playback/application/players.ts'
import { isSplit } from '../application/split_view.ts'
import { lacksPicture, statusContent, type Situation, type StatusContent } from './status_content.ts'

/**
 * True while a panel replaces the single picture: it tells what a receiver plays, or why there is no picture. Of two
 * panes, each shows its own message instead.
 */
export const isPictureCovered = provider(
  'isPictureCovered',
  (ref) => ref.watch(isCasting) || (!ref.watch(isSplit) && lacksPicture(ref.watch(paneState(0)))),
  { keepMs: 0 },
)

/** The message in place of a pane's picture. Null while the picture plays or soon will. */
export function usePaneStatus(
  paneId: number,
  source: PlaybackSource | null,
  at: Pick<Situation, 'kind' | 'backLabel'>,
): StatusContent | null {
  const language = useLanguage()
  const trouble = useWatch(paneState(paneId), (state) => (lacksPicture(state) ? state : null))
  const isOffline = useWatch(networkHealth) === 'offline'
  const hardwareDecoding = useWatch(hardwareDecodeSetting)
  const playlist = source && playlistOf(source)
  const isLimited = trouble && lastingFailure(trouble)?.kind === 'concurrent'
  const isRecording = useWatch(isLimited && playlist ? isPlaylistRecording(playlist.id) : notRecording)
  const receiver = useWatch(leftReceiver, (session) => session?.device.name ?? null)
  const isManaged = playlist?.remoteLocked ?? false
  const situation = { ...at, isOffline, hardwareDecoding, isManaged, isRecording, leftReceiver: receiver }
  return trouble && statusContent(trouble, situation, language)
}

const notRecording = provider('notRecording', () => false)
