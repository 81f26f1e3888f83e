/** Shows texts over a `<video>` as they come. */
export class SubtitleDisplay {
  readonly #video: HTMLVideoElement
  #element: HTMLTrackElement | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
  }

  add(fromSeconds: number, toSeconds: number, text: string) {
    if (!this.#element) {
      this.#element = document.createElement('track')
      this.#element.kind = 'subtitles'
      this.#video.append(this.#element)
      this.#element.track.mode = 'showing'
    }
    this.#element.track.addCue(new VTTCue(fromSeconds, toSeconds, text))
  }

  clear() {
    this.#element?.remove()
    this.#element = null
  }
}
