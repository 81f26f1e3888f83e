import { settingsStore } from '../../../core/settings/setting.ts'
import type { Container } from '../../../core/state/container.ts'
import { aspectModes, type AspectMode } from '../player_engine.ts'
import { playlistOf, type PlaybackSource } from './playback_source.ts'

/** The aspect is kept for each playlist, and used for everything that the playlist offers. */
const aspectKey = (playlistId: number) => `player_aspect_v1:${playlistId}`

export function aspectFor(c: Container, source: PlaybackSource): AspectMode {
  const playlist = playlistOf(source)
  const stored = playlist && c.read(settingsStore).get(aspectKey(playlist.id))
  return aspectModes.find((mode) => mode === stored) ?? 'fit'
}

export async function keepAspect(c: Container, source: PlaybackSource, mode: AspectMode) {
  const playlist = playlistOf(source)
  if (playlist) await c.read(settingsStore).set(aspectKey(playlist.id), mode)
}

export const nextAspectMode = (mode: AspectMode) => aspectModes[(aspectModes.indexOf(mode) + 1) % aspectModes.length]!
