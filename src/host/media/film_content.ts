import type { IncomingMessage, ServerResponse } from 'node:http'
import { isFfmpegInstalled, probe } from './ffmpeg.ts'
import { sendFilm, type FilmFile } from './film_file.ts'
import { convertedStream, type Choice, type MediaContent, type SessionContext } from './media_content.ts'
import { codecOf, conversionOf, dropUnplayable, isFirstOfKind, needsFfmpeg, planTracks } from './track_plan.ts'
import { noTracks, tracksOfFile, type Tracks } from './tracks.ts'

/**
 * A film, which the browser reads itself if possible. Its `<video>` doesn't know some containers and codecs, nor a
 * second sound track. For these ffmpeg makes a transport stream, from any place of the film.
 */
export class FilmContent implements MediaContent {
  readonly #context: SessionContext
  readonly #file: FilmFile
  readonly #isRadio: boolean
  #tracks: Tracks = noTracks
  #durationSeconds: number | null = null
  #hasKnownForm = true
  /** AVI tells the order in which pictures are decoded, but not when they are shown. So they can't just be copied. */
  #isAvi = false

  constructor(context: SessionContext, file: FilmFile, isRadio = false) {
    this.#context = context
    this.#file = file
    this.#isRadio = isRadio
  }

  /** Finds the tracks. Radio stations are left to the browser, and so is everything if ffmpeg isn't installed. */
  async examine() {
    if (this.#isRadio) return
    const { ownAddress, signal, tell } = this.#context
    const { size, isSequential } = this.#file
    const look = () => probe(`${ownAddress}film`, signal)
    const probed = await look()
      .catch((error: unknown) => {
        if (this.#file.isSequential === isSequential) throw error
        return look()
      })
      .catch(async (error: unknown) => {
        if (size !== Infinity && (await isFfmpegInstalled())) throw error
      })
    if (!probed) return
    this.#tracks = tracksOfFile(probed)
    // Only the end of a transport stream tells its length, and a sequential file can't be read from there.
    const isLengthKnown = !this.#file.isSequential || !/mpeg/.test(probed.format.format_name)
    this.#durationSeconds = (isLengthKnown && Number(probed.format.duration ?? 0)) || null
    this.#hasKnownForm = /mov|matroska|ogg|mp3|flac|wav/.test(probed.format.format_name)
    this.#isAvi = probed.format.format_name === 'avi'
    tell({ type: 'tracks', tracks: [...this.#tracks.list] })
  }

  present(choice: Choice) {
    const plan = planTracks(this.#tracks.list, choice)
    const isReadable = [plan.video, plan.audio].every(
      (track) =>
        track === null || readable.has(codecOf(track)) || this.#context.request.decodes.includes(codecOf(track)),
    )
    const { size, isSequential } = this.#file
    const durationSeconds = this.#durationSeconds
    // ffmpeg copies a sequential file even if the browser could play it, since the browser couldn't jump in it.
    const isBetterCopied = isSequential && durationSeconds !== null && !needsFfmpeg(plan, this.#context.request.decodes)
    const isRefused = choice.isRefused && this.#tracks !== noTracks
    const isAsBrowsersWish = this.#hasKnownForm && isReadable && !isRefused && !isBetterCopied
    const isPlain = isAsBrowsersWish && plan.subtitle === null && isFirstOfKind(plan.audio)
    return {
      form: isPlain ? ('file' as const) : ('transportStream' as const),
      durationSeconds,
      ...(isSequential && { reachableSeconds: ((durationSeconds ?? 0) * mostReadOnBytes) / size }),
      ...plan,
    }
  }

  async *stream(choice: Choice, signal: AbortSignal) {
    const { request, tell, ownAddress } = this.#context
    const plan = await dropUnplayable(planTracks(this.#tracks.list, choice), request.decodes, tell)
    const input = { address: `${ownAddress}film`, fromSeconds: choice.atSeconds }
    const conversion = conversionOf(plan, request.decodes, { isRefused: choice.isRefused })
    const video = conversion.video && {
      ...conversion.video,
      copies: conversion.video.copies && !this.#isAvi,
      filter: copyFilters[plan.video!.mime],
    }
    // The browser doesn't say whether it refused the picture or the sound, so both are converted.
    const audio = conversion.audio && { ...conversion.audio, copies: conversion.audio.copies && !choice.isRefused }
    const { isSequential } = this.#file
    const stopping = new AbortController()
    const begin = async (runSignal: AbortSignal) => {
      const waitedMs = () => this.#file.waitedMs
      const parts = convertedStream({ ...conversion, video, audio, input }, tell, runSignal, waitedMs)
      return { first: await parts.next(), parts }
    }
    let begun = await begin(AbortSignal.any([signal, stopping.signal])).catch((error: unknown) => {
      if (this.#file.isSequential === isSequential) throw error
    })
    if (!begun || this.#file.isSequential !== isSequential) {
      // The provider turned out to know no ranges, though ffmpeg was told that it does. So ffmpeg begins anew.
      stopping.abort()
      begun = await begin(signal)
    }
    if (!begun.first.done) yield begun.first.value
    yield* begun.parts
  }

  async isOver() {
    return true
  }

  goBackTo() {}

  bitrates() {
    return this.#tracks.bitrates
  }

  serve(request: IncomingMessage, response: ServerResponse, _: URL, signal: AbortSignal) {
    return sendFilm(this.#file, request, response, signal)
  }
}

/** How far a jump may lead in a sequential file. Everything before the new place is read first, which takes seconds. */
const mostReadOnBytes = 64 * 1024 * 1024

const copyFilters: Readonly<Record<string, string>> = {
  'video/avc': 'h264_mp4toannexb',
  'video/hevc': 'hevc_mp4toannexb',
}

/** Codecs that Chromium plays out of a file. */
const readable = new Set([
  'video/avc',
  'video/x-vnd.on2.vp8',
  'video/x-vnd.on2.vp9',
  'video/av01',
  'audio/mp4a-latm',
  'audio/mpeg',
  'audio/opus',
  'audio/vorbis',
  'audio/flac',
])
