import { setting, writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import type { Container } from '../../../core/state/container.ts'
import { noTracks, type PlayerEngine, type Track, type TrackList } from '../player_engine.ts'
import { warn } from './playback_reports.ts'
import { languageCode } from './track_names.ts'

/** The track that the viewer wants wherever there is one like it. */
export interface TrackPreference {
  readonly language?: string
  readonly title?: string
  /** No subtitles at all. */
  readonly disabled?: true
}

export const preferredAudioTrack = trackPreferenceSetting('player_pref_audio_v2')
export const preferredSubtitleTrack = trackPreferenceSetting('player_pref_subtitle_v2')

/** The track id that switches subtitles off. */
export const noSubtitles = 'no'

/** The tracks of what plays. A new stream begins with the preferred tracks; what the viewer chooses later stays. */
export class PlayerTracks {
  readonly #container: Container
  readonly #engine: () => PlayerEngine | null
  #isAudioDone = false
  #areSubtitlesDone = false
  /** Whether `apply` has changed the stream's own tracks for preferred ones. */
  hasApplied = false

  constructor(container: Container, engine: () => PlayerEngine | null) {
    this.#container = container
    this.#engine = engine
  }

  get list() {
    return this.#engine()?.tracks ?? noTracks
  }

  /** The ids of the tracks that play. `subtitle` is null while subtitles are off. */
  get selection() {
    return this.#engine()?.selection ?? { audio: null, subtitle: null, video: null }
  }

  /**
   * Switches to the track that the viewer has chosen, and prefers tracks like it from now on. `noSubtitles` is a track
   * id, too. If the engine refuses the track, the present one plays on.
   */
  async choose(kind: 'audio' | 'subtitle', id: string) {
    const preference = id === noSubtitles ? ({ disabled: true } as const) : preferenceOf(this.list[kind], id)
    if (kind === 'audio') {
      this.#isAudioDone = true
      const saving = writeSettingWithReadBack(this.#container, preferredAudioTrack, preference)
      await Promise.all([saving, this.#engine()?.setAudioTrack(id).catch(warn('audio track refused'))])
    } else {
      this.#areSubtitlesDone = true
      const saving = writeSettingWithReadBack(this.#container, preferredSubtitleTrack, preference)
      await Promise.all([saving, this.#engine()?.setSubtitleTrack(id).catch(warn('subtitle track refused'))])
    }
  }

  startOver() {
    this.#isAudioDone = this.#areSubtitlesDone = this.hasApplied = false
  }

  /** Chooses the preferred tracks once they are known. Live streams often name subtitles later than sound. */
  apply(engine: PlayerEngine, { audio, subtitle }: TrackList) {
    if (!this.#isAudioDone && audio.length > 0) {
      this.#isAudioDone = true
      const track = matchTrack(this.#container.read(preferredAudioTrack), audio)
      if (track) {
        this.hasApplied = true
        engine.setAudioTrack(track.id).catch(warn('audio track restore failed'))
      }
    }
    if (!this.#areSubtitlesDone && subtitle.length > 0) {
      this.#areSubtitlesDone = true
      const preference = this.#container.read(preferredSubtitleTrack)
      const id = preference?.disabled ? noSubtitles : matchTrack(preference, subtitle)?.id
      if (id !== undefined) {
        this.hasApplied = true
        engine.setSubtitleTrack(id).catch(warn('subtitle track restore failed'))
      }
    }
  }
}

/** The track that fits best. The language decides, and the title only among tracks of the same language. */
export function matchTrack<T extends Track>(preference: TrackPreference | null, tracks: readonly T[]): T | undefined {
  if (!preference) return undefined
  const language = languageCode(preference.language)
  const title = normalised(preference.title)
  const hasTitle = (track: T) => normalised(track.title) === title
  if (!language) return title ? tracks.find(hasTitle) : tracks.length === 1 ? tracks[0] : undefined
  const candidates = tracks.filter((track) => languageCode(track.language) === language)
  return (title && candidates.find(hasTitle)) || candidates[0]
}

/** Describes the chosen track as a preference. Null if it has neither language nor title, since any track would fit. */
function preferenceOf(tracks: readonly Track[], id: string): TrackPreference | null {
  const { language, title } = tracks.find((track) => track.id === id) ?? {}
  const preference = { ...(language?.trim() && { language }), ...(title?.trim() && { title }) }
  return Object.keys(preference).length > 0 ? preference : null
}

const normalised = (text: string | null | undefined) => text?.trim().toLowerCase()

function trackPreferenceSetting(key: string) {
  return setting<string, TrackPreference | null>(key, 'string', readPreference, {
    write: (preference) => (preference ? JSON.stringify(preference) : undefined),
  })
}

function readPreference(stored: string | undefined): TrackPreference | null {
  if (!stored) return null
  try {
    const { language, title, disabled } = JSON.parse(stored) as Record<string, unknown>
    return {
      ...(typeof language === 'string' && { language }),
      ...(typeof title === 'string' && { title }),
      ...(disabled === true && { disabled }),
    }
  } catch {
    return null
  }
}
