import type { PlaybackStats } from '../player_engine.ts'

/** The properties of libmpv that tell each statistic, the best one first. */
const sources = {
  videoCodec: ['video-format', 'current-tracks/video/codec'],
  audioCodec: ['audio-codec-name', 'current-tracks/audio/codec'],
  videoBitrate: ['video-bitrate', 'current-tracks/video/demux-bitrate'],
  audioBitrate: ['audio-bitrate', 'current-tracks/audio/demux-bitrate'],
  droppedFrames: ['frame-drop-count'],
  framesPerSecond: ['estimated-vf-fps', 'container-fps', 'current-tracks/video/demux-fps'],
  decoder: ['hwdec-current', 'current-tracks/video/decoder-desc'],
}

export const allStatsProperties: readonly string[] = Object.values(sources).flat()
/** The few properties that are read while nobody looks at the statistics. They show whether the picture moves. */
export const lightStatsProperties: readonly string[] = ['estimated-vf-fps', 'frame-drop-count']

/** Reads the statistics from these properties. A field is null if none of its `sources` has a usable value. */
export function statsFrom(
  properties: ReadonlyMap<string, string | null>,
  { width, height }: Pick<PlaybackStats, 'width' | 'height'>,
): PlaybackStats {
  function first<T>(names: readonly string[], parse: (text: string) => T | null): T | null {
    for (const name of names) {
      const text = properties.get(name)?.trim()
      const value = text && !/^(?:no|none|unknown)$/i.test(text) ? parse(text) : null
      if (value !== null) return value
    }
    return null
  }
  const asItIs = (text: string) => text
  return {
    width,
    height,
    videoCodec: first(sources.videoCodec, asItIs),
    audioCodec: first(sources.audioCodec, asItIs),
    videoBitrateKbps: first(sources.videoBitrate, kilobitsPerSecond),
    audioBitrateKbps: first(sources.audioBitrate, kilobitsPerSecond),
    droppedFrames: first(sources.droppedFrames, (text) => (/^\d+$/.test(text) ? Number(text) : null)),
    framesPerSecond: first(sources.framesPerSecond, positiveNumber),
    decoder: first(sources.decoder, (text) => (/^auto(?:-copy)?(?:-safe)?$/i.test(text) ? null : text)),
    renderedFrames: null,
    renderedAudioFrames: null,
  }
}

function kilobitsPerSecond(text: string): number | null {
  const value = positiveNumber(text)
  const [unit = ''] = /[gmk]bps/i.exec(text) ?? []
  const kilobits = { gbps: 1_000_000, mbps: 1000, kbps: 1 }[unit.toLowerCase()] ?? 1 / 1000
  return value && value * kilobits
}

function positiveNumber(text: string): number | null {
  const value = Number(/^-?\d+(?:\.\d+)?/.exec(text)?.[0])
  return value > 0 ? value : null
}
