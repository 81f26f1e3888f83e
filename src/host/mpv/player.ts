import { Socket } from 'node:net'
import { streamFailure } from '../../core/errors/stream_failure.ts'
import { protocolsFor } from '../../core/network/allowed_addresses.ts'
import { type MpvEvent, type MpvOptions, type WatchedMpvProperty } from '../../platform/contracts.ts'
import {
  check,
  createPlayer,
  endReasons,
  errorText,
  fileEndOf,
  formatErrors,
  logLineOf,
  observeProperty,
  propertyOf,
  reportIds,
  reportsOf,
  requestLog,
  requestProperty,
  sendCommand,
  setOption,
  startedFileOf,
  startPlayer,
  stopObserving,
  textFormat,
  wakeupPipeOf,
  type FileEnd,
  type MpvReport,
  type Property,
} from './libmpv.ts'
import { mostPixels } from '../media/ffmpeg.ts'
import { spokenFailure } from '../media/refusal.ts'
import { Painter } from './painter.ts'

const fixedOptions = {
  config: 'no',
  ytdl: 'no',
  'load-scripts': 'no',
  osc: 'no',
  terminal: 'no',
  'osd-level': '0',
  idle: 'yes',
  // Leaves all reading to ffmpeg, since libmpv's own readers would follow playlists to any address.
  demuxer: 'lavf',
  'demuxer-lavf-o': `protocol_whitelist=[${protocolsFor('libmpv')}]`,
  'vd-lavc-o': `max_pixels=${mostPixels}`,
  // These settings belong to a single stream.
  'reset-on-next-file': 'pause,aid,sid',
  ao: 'pipewire,pulse,alsa',
  'audio-fallback-to-null': 'yes',
  'audio-client-name': 'Qorvane',
  // The page fits the picture into its place.
  keepaspect: 'no',
  'sub-font-size': '32',
  'sub-color': '#FFFFFFFF',
  'sub-border-size': '0',
  'sub-back-color': '#AA000000',
  'sub-margin-x': '16',
  'sub-margin-y': '24',
}

/** The properties whose changes are told, in this order. */
const watched = ['seekable', 'pause', 'duration', 'time-pos', 'video-params', 'track-list', 'core-idle'] as const

/**
 * How much these properties must change before the page is told. The position changes with each picture, and the length
 * of some live streams too.
 */
const leastSteps: Partial<Record<string, number>> = { 'time-pos': 0.25, duration: 1 }

/** One player of libmpv's. It lives as long as its process. */
export class MpvPlayer {
  readonly #handle = createPlayer()
  readonly #tell: (event: MpvEvent) => void
  readonly painter: Painter | null
  readonly #replies = new Map<number, (error: number, value: string | null) => void>()
  #lastRequest = 0
  /** Number of the present stream. libmpv counts them in the same way. */
  #stream = 0
  #watchedStream = 0
  #isSeekable = false
  readonly #toldSeconds = new Map<string, number>()
  /** The last warnings from libmpv about the present stream, which may tell why it fails. */
  #complaints: string[] = []

  constructor(options: MpvOptions, tell: (event: MpvEvent) => void) {
    this.#tell = tell
    const own = {
      vo: options.hasPicture ? 'libmpv' : 'null',
      speed: options.hasPicture ? '1' : '8',
      hwdec: options.decodesInHardware ? 'auto-copy-safe' : 'no',
      'demuxer-max-bytes': String(options.bufferBytes),
      'demuxer-max-back-bytes': String(options.bufferBytes),
    }
    for (const [name, value] of Object.entries({ ...fixedOptions, ...own })) {
      check(setOption(this.#handle, name, value), name)
    }
    check(startPlayer(this.#handle), 'start')
    check(requestLog(this.#handle, 'warn'), 'log')
    this.painter = options.hasPicture ? new Painter(this.#handle) : null
    new Socket({ fd: wakeupPipeOf(this.#handle), writable: false }).on('data', () => this.#listen())
    tell({ type: 'ready' })
  }

  /** Draws the pictures, for ever. */
  run(): Promise<never> {
    return this.painter?.run() ?? new Promise(() => {})
  }

  /** Opens a file or an address. What stands on the web comes through the proxy, if there is one. */
  async open(address: string, proxy = '') {
    this.#tell({ type: 'opening' })
    this.#stream++
    this.#complaints = []
    await this.change('http-proxy', proxy)
    await this.#command('loadfile', address)
  }

  change(property: string, value: string) {
    return this.#command('set', property, value)
  }

  read(properties: readonly string[]): Promise<(string | null)[]> {
    return Promise.all(
      properties.map(
        (name) =>
          new Promise<string | null>((resolve) => {
            this.#replies.set(++this.#lastRequest, (_, value) => resolve(value))
            check(requestProperty(this.#handle, this.#lastRequest, name, textFormat), name)
          }),
      ),
    )
  }

  #command(...words: string[]): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#replies.set(++this.#lastRequest, (error) => {
        if (error < 0) reject(new Error(`libmpv: ${words[0]}: ${errorText(error)}`))
        else resolve()
      })
      check(sendCommand(this.#handle, this.#lastRequest, [...words, null]), words[0]!)
    })
  }

  #listen() {
    let end: FileEnd | null = null
    for (const report of reportsOf(this.#handle)) {
      if (report.id === reportIds.fileEnd) end = fileEndOf(report)
      else this.#hear(report)
    }
    // The end of a stream is handled last, since log lines with the reason may come after it.
    if (end?.file === this.#stream) this.#hearEnd(end)
  }

  #hear(report: MpvReport) {
    switch (report.id) {
      case reportIds.command:
      case reportIds.property: {
        const reply = this.#replies.get(report.request)!
        this.#replies.delete(report.request)
        const hasValue = report.id === reportIds.property && report.error >= 0
        return reply(report.error, hasValue ? propertyOf(report).value : null)
      }
      case reportIds.fileStart:
        return startedFileOf(report) === this.#stream ? this.#watchStream() : undefined
      case reportIds.propertyChange:
        return report.request === this.#stream ? this.#hearChange(propertyOf(report)) : undefined
      case reportIds.log: {
        const { module, text } = logLineOf(report)
        // A missing sound card is no fault of the stream.
        if (!module.startsWith('ao')) this.#complaints = [...this.#complaints.slice(-3), text.trim()]
      }
    }
  }

  /**
   * Observes the properties anew for each stream, since libmpv then tells all values, not only those that have changed.
   */
  #watchStream() {
    stopObserving(this.#handle, this.#watchedStream)
    this.#watchedStream = this.#stream
    this.#toldSeconds.clear()
    for (const name of watched) check(observeProperty(this.#handle, this.#stream, name, textFormat), name)
  }

  #hearChange({ name, value }: Property) {
    if (name === 'seekable') {
      this.#isSeekable = value === 'yes'
      return
    }
    // The length of a live stream is only how much has come so far.
    if (name === 'duration' && !this.#isSeekable) return
    const leastStep = leastSteps[name]
    if (leastStep !== undefined && value !== null) {
      const told = this.#toldSeconds.get(name) ?? -Infinity
      if (Math.abs(Number(value) - told) < leastStep) return
      this.#toldSeconds.set(name, Number(value))
    }
    if (name === 'video-params' && value !== null) {
      const { dw, dh } = JSON.parse(value) as { dw?: number; dh?: number }
      if (dw && dh) this.painter?.resize(dw, dh)
    }
    this.#tell({ type: 'changed', property: name as WatchedMpvProperty, value })
  }

  #hearEnd({ reason, error }: FileEnd) {
    if (reason === endReasons.endOfFile) this.#tell({ type: 'ended' })
    if (reason !== endReasons.error) return
    const message = [...this.#complaints, errorText(error)].join(' ')
    const failure = formatErrors.includes(error) ? streamFailure('codec', message) : spokenFailure(message)
    this.#tell({ type: 'failed', failure })
  }
}
