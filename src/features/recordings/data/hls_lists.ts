import { CaptureFailure } from './capture_parts.ts'

export interface MediaPlaylist {
  /** Of the first segment. */
  readonly number: number
  readonly addresses: readonly string[]
  /** None where it isn't told. */
  readonly targetSeconds: number | null
  readonly isComplete: boolean
}

/** Fails with `CaptureFailure` where the segments can't just be put one after another. */
export function readMediaPlaylist(text: string): MediaPlaylist {
  if (/^#EXT-X-KEY:.*METHOD=(?!"?NONE\b)/im.test(text)) throw new CaptureFailure('failure_hls_encrypted')
  if (/^#EXT-X-(?:MAP|BYTERANGE):/m.test(text)) throw new CaptureFailure('failure_hls_unsupported_format')
  const numberAfter = (tag: string) => Number(new RegExp(`^#EXT-X-${tag}:\\s*(\\d+)`, 'm').exec(text)?.[1] ?? 0)
  return {
    number: numberAfter('MEDIA-SEQUENCE'),
    addresses: linesOf(text).filter((line) => !line.startsWith('#')),
    targetSeconds: numberAfter('TARGETDURATION') || null,
    isComplete: /^#EXT-X-ENDLIST/m.test(text),
  }
}

/** The best variant's address, or none where the list is one of segments. */
export function bestVariant(text: string): string | null {
  const lines = linesOf(text)
  const variants = lines.flatMap((line, place) => {
    const address = lines.slice(place).find((next) => !next.startsWith('#'))
    if (!line.startsWith('#EXT-X-STREAM-INF:') || !address) return []
    const [, group] = /AUDIO="([^"]*)"/.exec(line) ?? []
    const sounds = lines.filter(
      (other) => /^#EXT-X-MEDIA:.*TYPE=AUDIO/.test(other) && other.includes(`GROUP-ID="${group}"`),
    )
    // Recorded alone, it would be silent.
    const isSilent = sounds.length > 0 && sounds.every((sound) => sound.includes('URI="'))
    return [{ address, isSilent, bandwidth: Number(/[:,]BANDWIDTH=(\d+)/.exec(line)?.[1] ?? 0) }]
  })
  if (variants.length === 0) return null
  const [best] = variants.filter(({ isSilent }) => !isSilent).sort((a, b) => b.bandwidth - a.bandwidth)
  if (!best) throw new CaptureFailure('failure_hls_unsupported_format')
  return best.address
}

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
