import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { defaultPlayerSetting } from '../../../core/settings/app_settings.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { provider, state, type Container, type Ref } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { channelPlayerLocation } from '../../locations.ts'
import { isCasting } from './casting.ts'
import { channelPreview, channelPreviewState, paneController } from './players.ts'
import { categoryChannels, visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { lastWatchedChannelId } from '../../library/application/last_watched.ts'

/** The channel whose row has the focus, or had it before the focus went to another column. */
export const focusedChannelId = state<number | null>('focusedChannelId', null)

/** The channel that the player had last, even if it didn't play. When live TV opens, the focus goes to its row. */
export const pendingChannelFocus = state<number | null>('pendingChannelFocus', null)

export const previewMuted = state('previewMuted', true)

export function setPreviewMuted(c: Container, isMuted: boolean) {
  c.set(previewMuted, isMuted)
  c.read(channelPreview).setMuted(isMuted)
}

/** Plays the channel beside the list, or opens the player's page if a receiver or another program is to play it. */
export function chooseChannel(c: Container, navigator: Navigator, channel: ListedChannel) {
  const playsHere = !c.read(isCasting) && c.read(defaultPlayerSetting) === 'internal'
  if (!playsHere) return openChannelPlayer(c, navigator, channel)
  c.set(focusedChannelId, channel.id)
  setPreviewMuted(c, false)
  c.read(channelPreview).preview(channel.id, false).catch(reportError)
}

/** Opens the channel full screen. If the preview plays it already, the picture goes on over the same connection. */
export function openChannelPlayer(c: Container, navigator: Navigator, { id, playlistId }: ListedChannel) {
  const preview = c.read(channelPreview)
  const goesOn = preview.state.channelId === id && c.read(paneController(0)).takeOver(preview)
  if (!goesOn) preview.release()
  navigator.open(channelPlayerLocation(playlistId, id))
}

/** How long the focus must rest on a row before `shownChannel` follows it. */
const restMs = 220

/** The channel that the pane beside the list describes: the one that plays there, else the one with the focus. */
export const shownChannel = provider(
  'shownChannel',
  (ref: Ref<ListedChannel | null>): ListedChannel | null => {
    const c = ref.container
    let previewed = c.read(channelPreviewState).channelId
    let timer: ReturnType<typeof setTimeout> | undefined
    const choose = () => {
      const channels = valueOr(latestOf(c.read(previewed === null ? categoryChannels : visibleLiveChannels)), [])
      const wanted = previewed ?? c.read(focusedChannelId) ?? valueOr(c.read(lastWatchedChannelId), null)
      const listed = channels.find(({ id }) => id === wanted)
      if (listed || previewed === null) return listed ?? channels[0] ?? null
      // A channel that comes from the player may be hidden, or have left the list since.
      const { channel } = c.read(channelPreview)
      return channel?.id === previewed ? channel : (ref.current() ?? null)
    }
    const follow = () => {
      clearTimeout(timer)
      ref.set(choose())
    }
    const followSoon = () => {
      clearTimeout(timer)
      if (ref.current()) timer = setTimeout(follow, restMs)
      else follow()
    }
    const followPreview = () => {
      const before = previewed
      previewed = c.read(channelPreviewState).channelId
      if (previewed !== null) follow()
      else if (before !== null) followSoon()
    }
    ref.onDispose(c.listen(channelPreviewState, followPreview))
    ref.onDispose(c.listen(focusedChannelId, () => previewed === null && followSoon()))
    ref.onDispose(c.listen(categoryChannels, followSoon))
    ref.onDispose(c.listen(lastWatchedChannelId, followSoon))
    ref.onDispose(() => clearTimeout(timer))
    return choose()
  },
  { keepMs: 0 },
)
