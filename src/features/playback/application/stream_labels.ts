import { inEveryLanguage, numberFormatLocale, type Language } from '../../../core/translations/languages.ts'

/** Shown for a value that the engine hasn't measured. */
export const unknownValue = '—'

export function resolutionLabel(width: number | null, height: number | null): string {
  return width === null || height === null ? unknownValue : `${width}×${height}`
}

export function bitrateLabel(kilobitsPerSecond: number | null, language: Language): string {
  if (kilobitsPerSecond === null || kilobitsPerSecond <= 0) return unknownValue
  const [kilobits, megabits] = bitrateUnits[language]
  const isLarge = kilobitsPerSecond >= 1000
  const digits = isLarge && kilobitsPerSecond < 10_000 ? 1 : 0
  const format = new Intl.NumberFormat(numberFormatLocale(language), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  })
  return `${format.format(kilobitsPerSecond / (isLarge ? 1000 : 1))} ${isLarge ? megabits : kilobits}`
}

const bitrateUnits = {
  en: ['kbps', 'Mbps'],
  fr: ['kbit/s', 'Mbit/s'],
  es: ['kbps', 'Mbps'],
  ar: ['كيلوبت/ث', 'ميغابت/ث'],
}

export function frameRateLabel(framesPerSecond: number | null): string {
  if (framesPerSecond === null || framesPerSecond <= 0) return unknownValue
  const whole = Math.round(framesPerSecond)
  return Math.abs(framesPerSecond - whole) <= 0.01 ? String(whole) : framesPerSecond.toFixed(2)
}

export const videoCodecLabel = (id: string | null) => codecLabel(id, videoCodecs)
export const audioCodecLabel = (id: string | null) => codecLabel(id, audioCodecs)

function codecLabel(id: string | null, names: ReadonlyMap<string, string>): string {
  return id ? (names.get(id.trim().toLowerCase()) ?? id.toUpperCase()) : unknownValue
}

const videoCodecs = new Map([
  ...['h264', 'avc', 'avc1'].map((id) => [id, 'H.264 (AVC)'] as const),
  ...['h265', 'hevc', 'hvc1', 'hev1'].map((id) => [id, 'H.265 (HEVC)'] as const),
  ['vp8', 'VP8'],
  ['vp9', 'VP9'],
  ['av1', 'AV1'],
  ['mpeg2video', 'MPEG-2'],
  ['mpeg2', 'MPEG-2'],
  ['mpeg4', 'MPEG-4'],
])

const audioCodecs = new Map([
  ['aac', 'AAC'],
  ['mp4a', 'AAC'],
  ['ac3', 'AC-3'],
  ['ac-3', 'AC-3'],
  ['eac3', 'E-AC-3'],
  ['ec-3', 'E-AC-3'],
  ['mp3', 'MP3'],
  ['opus', 'Opus'],
  ['flac', 'FLAC'],
  ['vorbis', 'Vorbis'],
  ['dts', 'DTS'],
  ['truehd', 'TrueHD'],
  ['pcm', 'PCM'],
])

export const statsTexts = {
  resolution: { en: 'Resolution', fr: 'Résolution', es: 'Resolución', ar: 'الدقة' },
  videoCodec: { en: 'Video codec', fr: 'Codec vidéo', es: 'Códec de vídeo', ar: 'ترميز الفيديو' },
  audioCodec: { en: 'Audio codec', fr: 'Codec audio', es: 'Códec de audio', ar: 'ترميز الصوت' },
  videoBitrate: { en: 'Video bitrate', fr: 'Débit vidéo', es: 'Tasa de bits de vídeo', ar: 'معدل بت الفيديو' },
  audioBitrate: { en: 'Audio bitrate', fr: 'Débit audio', es: 'Tasa de bits de audio', ar: 'معدل بت الصوت' },
  frameRate: inEveryLanguage(() => 'FPS'),
}
