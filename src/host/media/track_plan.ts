import type { MediaEvent, MediaTrack } from '../../platform/contracts.ts'
import { isFfmpegInstalled, type Conversion } from './ffmpeg.ts'
import { reliefFor } from './slow_codecs.ts'

/** The tracks that the user has chosen. Null means the first sound, and no subtitles. */
export interface TrackChoice {
  readonly audio: string | null
  readonly subtitle: string | null
  /** Whether the sound is left out, since ffmpeg can't read it. */
  readonly isSilent?: boolean
}

export interface TrackPlan {
  readonly video: MediaTrack | null
  readonly audio: MediaTrack | null
  readonly subtitle: MediaTrack | null
}

export function planTracks(tracks: readonly MediaTrack[], { audio, subtitle, isSilent }: TrackChoice): TrackPlan {
  const ofKind = (kind: MediaTrack['kind']) => tracks.filter((track) => track.kind === kind)
  const sounds = ofKind('audio')
  return {
    video: ofKind('video')[0] ?? null,
    audio: isSilent ? null : (sounds.find(({ id }) => id === audio) ?? sounds[0] ?? null),
    subtitle: ofKind('subtitle').find(({ id }) => id === subtitle) ?? null,
  }
}

/** Whether a track is the first of its kind. Browsers play no other sound track of a file or segment. */
export const isFirstOfKind = (track: MediaTrack | null) => track === null || track.id.endsWith(':0')

/** Codecs that every Chromium plays out of a transport stream. */
const playable = new Set(['video/avc', 'audio/mp4a-latm', 'audio/latm', 'audio/mpeg', 'audio/mp2'])

/** Interlaced H.264 counts as a codec of its own: browsers decode it, but show stripes where something moves. */
export const interlacedAvc = 'video/avc;interlaced'

/** The name of a track's codec, as in `decodes`. */
export const codecOf = ({ mime, isInterlaced }: MediaTrack) => (isInterlaced ? `${mime};interlaced` : mime)

function isPlayable(track: MediaTrack | null, decodes: readonly string[]): boolean {
  return track === null || playable.has(codecOf(track)) || decodes.includes(codecOf(track))
}

export function needsFfmpeg({ video, audio, subtitle }: TrackPlan, decodes: readonly string[]): boolean {
  return subtitle !== null || !isPlayable(video, decodes) || !isPlayable(audio, decodes)
}

/** Leaves out tracks that the browser can't play, if ffmpeg isn't installed. */
export async function dropUnplayable(
  plan: TrackPlan,
  decodes: readonly string[],
  tell: (event: MediaEvent) => void,
): Promise<TrackPlan> {
  if (!needsFfmpeg(plan, decodes) || (await isFfmpegInstalled())) return plan
  const keep = (kind: 'video' | 'audio') => {
    const track = plan[kind]
    if (isPlayable(track, decodes)) return track
    tell({ type: 'trackDropped', kind, mime: track!.mime })
    return null
  }
  return { video: keep('video'), audio: keep('audio'), subtitle: null }
}

/**
 * What ffmpeg has to do for these tracks. `areAlone`: ffmpeg gets no other tracks. `isRefused`: the browser can't
 * decode this picture, though it knows the codec. `teletextPage`: the page with the subtitles, such as "888". With
 * "subtitle", ffmpeg looks for the page itself, and finds it if the broadcaster marks it well.
 */
export function conversionOf(
  { video, audio, subtitle }: TrackPlan,
  decodes: readonly string[],
  { areAlone = false, isRefused = false, teletextPage = 'subtitle' } = {},
): Omit<Conversion, 'input'> {
  // ffmpeg's "V" stands for video without the pictures on covers.
  const nameOf = ({ kind, id }: MediaTrack) => `${kind === 'video' ? 'V' : kind[0]}:${areAlone ? 0 : id.split(':')[1]}`
  return {
    video: video && {
      stream: nameOf(video),
      copies: !isRefused && isPlayable(video, decodes),
      relief: reliefFor(codecOf(video)),
    },
    audio: audio && { stream: nameOf(audio), copies: isPlayable(audio, decodes) },
    subtitle: subtitle && {
      stream: nameOf(subtitle),
      isText: subtitle.mime.startsWith('text/'),
      teletextPage: subtitle.mime === 'text/teletext' ? teletextPage : null,
    },
  }
}
