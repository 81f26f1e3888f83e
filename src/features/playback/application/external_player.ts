import type { Container } from '../../../core/state/container.ts'
import type { ExternalPlayer } from '../../../platform/contracts.ts'
import { platform } from '../../../platform/services.ts'
import { previewMuted } from './live_preview.ts'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { isLockedNow } from './content_lock.ts'
import { foreignStream } from './foreign_stream.ts'
import { warn } from './playback_reports.ts'
import { channelOf, isSameContent, type PlaybackSource } from './playback_source.ts'
import { channelPreview, panePlayers } from './players.ts'

/**
 * Starts another program with the source. Everything that plays here is closed first, since many accounts allow only
 * one connection. If the other program doesn't start, what was playing here goes on, unless `goesOn` is false.
 */
export async function launchExternalPlayer(
  c: Container,
  player: ExternalPlayer,
  source: PlaybackSource,
  { goesOn = true } = {},
): Promise<'started' | 'notInstalled' | 'failed'> {
  if (await isLockedNow(c, source)) return 'failed'
  const panes = panePlayers(c)
  const playing = panes.filter(({ source, state }) => source && state.phase !== 'paused')
  const preview = c.read(channelPreview)
  const previewed = preview.state.channelId
  const pane = panes.find((pane) => pane.source && isSameContent(pane.source, source))
  const stream = foreignStream('external player', source, pane?.positionMs ?? 0)
  if (!stream) return 'failed'
  await Promise.all([...panes.map((pane) => pane.standBy()), preview.stop()])
  const outcome = await c.read(platform).externalPlayers.launch(player, stream)
  if (outcome === 'started') {
    const channel = channelOf(source)
    const note = channel && c.read(playlistWork).markChannelWatched(channel.id)
    note?.catch(warn('markChannelWatched after external player failed'))
  } else if (goesOn) {
    await Promise.all(playing.map((pane) => pane.resume()))
    if (previewed !== null) await preview.preview(previewed, c.read(previewMuted))
  }
  return outcome
}
