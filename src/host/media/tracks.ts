import type { MediaTrack } from '../../platform/contracts.ts'
import type { ProbedFile } from './ffmpeg.ts'
import type { Programme } from './programme_tables.ts'
import type { TransportStreamReader } from './transport_stream.ts'

/** Tracks as the page knows them, and their bit rates. */
export interface Tracks {
  readonly list: readonly MediaTrack[]
  readonly bitrates: Readonly<Record<string, number>>
}

export const noTracks: Tracks = { list: [], bitrates: {} }

export function tracksOfStream({ streams }: Programme, reader: TransportStreamReader): Tracks {
  return numbered(
    streams.map(({ pid, kind, mime, language, isInterlaced }) => ({
      kind,
      mime,
      language,
      title: null,
      ...(isInterlaced && { isInterlaced }),
      bitrate: reader.bitrateOf(pid),
    })),
  )
}

export function tracksOfFile({ streams }: ProbedFile): Tracks {
  return numbered(
    streams.flatMap((stream) => {
      const { codec_type: kind, codec_name: codec = '', bit_rate: bitrate, disposition, tags } = stream
      if (kind !== 'video' && kind !== 'audio' && kind !== 'subtitle') return []
      if (disposition?.attached_pic) return []
      const group = kind !== 'subtitle' ? kind : textSubtitles.includes(codec) ? 'text' : 'application'
      const language = tags?.language === 'und' ? null : (tags?.language ?? null)
      const mime = mimeTypes[codec] ?? `${group}/${codec}`
      const weave = /^[bt]{2}$/.test(stream.field_order ?? '') && { isInterlaced: true }
      return [{ kind, mime, language, title: tags?.title ?? null, ...weave, bitrate: Number(bitrate ?? 0) || null }]
    }),
  )
}

/** Numbers the tracks: a track's id holds its kind, and its place among those of this kind. */
function numbered(found: readonly (Omit<MediaTrack, 'id'> & { bitrate: number | null })[]): Tracks {
  const counts = { video: 0, audio: 0, subtitle: 0 }
  const bitrates: Record<string, number> = {}
  const list = found.map(({ bitrate, ...track }) => {
    const id = `${track.kind}:${counts[track.kind]++}`
    if (bitrate !== null) bitrates[id] = bitrate
    return { id, ...track }
  })
  return { list, bitrates }
}

const mimeTypes: Readonly<Record<string, string>> = {
  h264: 'video/avc',
  hevc: 'video/hevc',
  vp8: 'video/x-vnd.on2.vp8',
  vp9: 'video/x-vnd.on2.vp9',
  av1: 'video/av01',
  mpeg1video: 'video/mpeg2',
  mpeg2video: 'video/mpeg2',
  mpeg4: 'video/mp4v-es',
  aac: 'audio/mp4a-latm',
  mp3: 'audio/mpeg',
  dts: 'audio/vnd.dts',
  truehd: 'audio/true-hd',
  dvb_teletext: 'text/teletext',
}
/** The codecs of subtitles that are texts. All others are pictures. */
const textSubtitles = ['subrip', 'ass', 'ssa', 'mov_text', 'webvtt', 'text', 'dvb_teletext']
