const longestSeconds = 24 * 3600

/** Shows subtitles over a `<video>` as they come. */
export class SubtitleDisplay {
  readonly #video: HTMLVideoElement
  #track: TextTrack | null = null
  #endless: VTTCue | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
  }

  /** Adds a subtitle. One without an end stays until the next one comes, which may be empty. */
  add(fromSeconds: number, toSeconds: number, text: string) {
    if (this.#endless && this.#endless.startTime < fromSeconds) {
      if (this.#endless.text === text) return
      this.#endless.endTime = fromSeconds
      this.#endless = null
    }
    if (text === '') return
    // The track has no label: hls.js takes all tracks with a label for its own.
    this.#track ??= this.#video.addTextTrack('subtitles')
    this.#track.mode = 'showing'
    const cue = new VTTCue(fromSeconds, toSeconds, text)
    this.#track.addCue(cue)
    if (toSeconds - fromSeconds > longestSeconds) this.#endless = cue
  }

  clear() {
    this.#endless = null
    if (!this.#track) return
    for (const cue of Array.from(this.#track.cues ?? [])) this.#track.removeCue(cue)
    // Chromium would also switch on the subtitles of the next HLS list, even if the user wants none.
    this.#track.mode = 'disabled'
  }
}
