import { failureSentence } from '../../../core/errors/stream_failure.ts'
import { redactUrlCredentials } from '../../../core/log/redaction.ts'
import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import {
  audioCodecLabel,
  bitrateLabel,
  frameRateLabel,
  resolutionLabel,
  statsTexts,
  videoCodecLabel,
} from './stream_labels.ts'
import type { MediaProbeReport } from './stream_probe.ts'
import { redactHeaderValue, redactRelativeUrl, redactReportText, resolveUrl } from './stream_secrets.ts'

/**
 * A stream test as a text that users can send to their support: it keeps the shape of all addresses and headers, but no
 * login. Headings are English in every language.
 */
export function buildStreamTestReport(
  report: MediaProbeReport,
  guideEntryCount: number | null,
  language: Language,
): string {
  const { address, finalAddress, error } = report
  const lines = [
    'STREAM TEST RESULT',
    '==================',
    `Request URL : ${redactUrlCredentials(address)}`,
    `Elapsed     : ${Math.trunc(report.elapsedMs)} ms`,
    ...(error === null
      ? [
          `Final URL   : ${redactUrlCredentials(finalAddress ?? address)}`,
          `Status      : ${report.status ?? ''} ${report.statusText ?? ''}`.trimEnd(),
        ]
      : [`Error       : ${redactReportText(report, error.message)}`]),
    ...(guideEntryCount === null ? [] : [`EPG entries : ${guideEntryCount}`]),
    ...redirectLines(report),
    ...playbackLines(report, language),
    ...headerLines('Request headers:', report.headers, address),
    ...(report.responseHeaders
      ? headerLines('Response headers:', report.responseHeaders, finalAddress ?? address)
      : []),
  ]
  return redactReportText(report, lines.map((line) => `${line}\n`).join(''))
}

/** The stream's resolution and codecs, or why it didn't play. Null if playing wasn't tried. */
export function playbackSummary({ stats, playbackError }: MediaProbeReport, language: Language): string | null {
  if (stats) {
    const { width, height, videoCodec, audioCodec } = stats
    return [resolutionLabel(width, height), videoCodecLabel(videoCodec), audioCodecLabel(audioCodec)].join(' · ')
  }
  if (!playbackError) return null
  return texts(language).wouldNotPlay + failureSentence(playbackError, language)
}

function redirectLines({ redirects, address }: MediaProbeReport): string[] {
  if (redirects.length === 0) return []
  let previous = address
  const hops = redirects.map(({ location, status }, i) => {
    const shown = redactRelativeUrl(previous, location)
    previous = resolveUrl(previous, location) ?? previous
    return `  ${i + 1}. → ${shown} (${status})`
  })
  return ['', 'Redirects   :', ...hops]
}

function playbackLines(report: MediaProbeReport, language: Language): string[] {
  const text = texts(language)
  const { firstFrameMs, stats } = report
  if (firstFrameMs === null || !stats) {
    const { playbackError } = report
    return playbackError
      ? ['', `${text.playback}: ${text.wouldNotPlay}${redactReportText(report, playbackError.message)}`]
      : []
  }
  return [
    '',
    `${text.playback}:`,
    `  ${text.resolution}: ${resolutionLabel(stats.width, stats.height)}`,
    `  ${text.videoCodec}: ${videoCodecLabel(stats.videoCodec)}`,
    `  ${text.audioCodec}: ${audioCodecLabel(stats.audioCodec)}`,
    `  ${text.videoBitrate}: ${bitrateLabel(stats.videoBitrateKbps, language)}`,
    `  ${text.audioBitrate}: ${bitrateLabel(stats.audioBitrateKbps, language)}`,
    `  ${text.frameRate}: ${frameRateLabel(stats.framesPerSecond)}`,
    `  ${text.firstFrame}: ${Math.trunc(firstFrameMs)} ms`,
  ]
}

function headerLines(heading: string, headers: Readonly<Record<string, string>>, base: string): string[] {
  const lines = Object.entries(headers).map(([name, value]) => `  ${name}: ${redactHeaderValue(name, value, base)}`)
  return ['', heading, ...(lines.length > 0 ? lines : ['  (none)'])]
}

const texts = defineTexts({
  ...statsTexts,
  playback: { en: 'Playback', fr: 'Lecture', es: 'Reproducción', ar: 'التشغيل' },
  firstFrame: { en: 'First frame', fr: 'Première image', es: 'Primer fotograma', ar: 'الإطار الأول' },
  wouldNotPlay: {
    en: 'Server answered, but the stream would not play: ',
    fr: "Le serveur a répondu, mais le flux n'a pas démarré : ",
    es: 'El servidor respondió, pero el flujo no se reprodujo: ',
    ar: 'استجاب الخادم، لكن البث لم يعمل: ',
  },
})
