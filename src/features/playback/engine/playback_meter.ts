/** Counts what a `<video>` has shown and played. */
export class PlaybackMeter {
  readonly #video: HTMLVideoElement
  /**
   * Frame count and position when the picture last began to play without a break. The frame rate is measured from here.
   */
  #start: { frames: number; seconds: number } | null = null

  constructor(video: HTMLVideoElement) {
    this.#video = video
    for (const event of ['seeking', 'waiting', 'pause', 'emptied', 'ratechange']) {
      video.addEventListener(event, () => (this.#start = null))
    }
  }

  read() {
    const { videoWidth, videoHeight, currentTime: seconds } = this.#video
    const { totalVideoFrames: frames, droppedVideoFrames: dropped } = this.#video.getVideoPlaybackQuality()
    this.#start ??= { frames, seconds }
    const played = seconds - this.#start.seconds
    return {
      width: videoWidth || null,
      height: videoHeight || null,
      droppedFrames: dropped,
      renderedFrames: frames - dropped,
      // Chromium counts the sound in bytes. It only matters that the number grows.
      renderedAudioFrames:
        (this.#video as { webkitAudioDecodedByteCount?: number }).webkitAudioDecodedByteCount ?? null,
      framesPerSecond: played < 1 ? null : Math.round(((frames - this.#start.frames) / played) * 100) / 100,
    }
  }
}
