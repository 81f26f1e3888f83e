/** Shows texts over a `<video>` as they come. */
export class SubtitleDisplay {
  readonly #video: HTMLVideoElement
  #track: TextTrack | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
  }

  add(fromSeconds: number, toSeconds: number, text: string) {
    if (!this.#track) {
      // Without a label: those with one belong to the library that plays HLS.
      this.#track = this.#video.addTextTrack('subtitles')
      this.#track.mode = 'showing'
    }
    this.#track.addCue(new VTTCue(fromSeconds, toSeconds, text))
  }

  clear() {
    for (const cue of Array.from(this.#track?.cues ?? [])) this.#track!.removeCue(cue)
  }
}
