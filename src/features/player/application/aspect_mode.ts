import { settingsStore } from '../../../core/settings/setting.ts'
import type { Container } from '../../../core/state/container.ts'
import { playlistOf, type PlaybackSource } from './playback_source.ts'

/** How the picture fills its area, by the texts that stand in the settings; in the order in which a key changes them. */
export const aspectModes = ['fit', 'fill', '16x9', '4x3', 'stretch'] as const
export type AspectMode = (typeof aspectModes)[number]

/** The user chooses once for all that a playlist offers. */
export const aspectKey = (playlistId: number) => `player_aspect_v1:${playlistId}`

export function aspectFor(c: Container, source: PlaybackSource): AspectMode {
  const playlist = playlistOf(source)
  const stored = playlist && c.read(settingsStore).get(aspectKey(playlist.id))
  return aspectModes.find((mode) => mode === stored) ?? 'fit'
}
