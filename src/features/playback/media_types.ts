/** The short name of a codec, such as "h264", by its MIME type. */
export function codecLabelFromMime(mime: string | null | undefined): string | null {
  if (!mime) return null
  return labels[mime] ?? mime.slice(mime.indexOf('/') + 1)
}

const labels: Readonly<Record<string, string>> = {
  'video/avc': 'h264',
  'video/hevc': 'hevc',
  'video/x-vnd.on2.vp8': 'vp8',
  'video/x-vnd.on2.vp9': 'vp9',
  'video/av01': 'av1',
  'video/mpeg2': 'mpeg2',
  'video/mp4v-es': 'mpeg4',
  'audio/mp4a-latm': 'aac',
  'audio/latm': 'aac',
  'audio/mpeg': 'mp3',
  'audio/ac3': 'ac3',
  'audio/eac3': 'eac3',
  'audio/eac3-joc': 'eac3',
  'audio/opus': 'opus',
  'audio/vorbis': 'vorbis',
  'audio/flac': 'flac',
  'audio/true-hd': 'truehd',
  'audio/vnd.dts': 'dts',
  'audio/vnd.dts.hd': 'dts',
  'audio/vnd.dts.hd;profile=lbr': 'dts',
  'audio/vnd.dts.uhd;profile=p2': 'dts',
  'audio/raw': 'pcm',
  'audio/g711-alaw': 'pcm',
  'audio/g711-mlaw': 'pcm',
}

/** The MIME types of those codecs that Chromium can't decode by itself, but this machine's own decoders can. */
export function extraCodecs(): string[] {
  const types = {
    'video/hevc': 'video/mp4; codecs="hvc1.1.6.L120.90"',
    'audio/ac3': 'audio/mp4; codecs="ac-3"',
    'audio/eac3': 'audio/mp4; codecs="ec-3"',
  }
  return Object.entries(types).flatMap(([mime, type]) => (MediaSource.isTypeSupported(type) ? [mime] : []))
}
