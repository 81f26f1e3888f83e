/** Longer than one picture is shown. */
const nearSeconds = 0.1
/** The browser rounds times: those that differ by less are the same. */
const sameSeconds = 0.001

/**
 * Makes a `<video>` jump over holes in its buffer, at which it would stand for ever. They come about when a channel
 * changes its encoder. Sound that goes on over a hole is played. Returns the function that ends this.
 */
export function passHoles(video: HTMLVideoElement): () => void {
  const listening = new AbortController()
  let playsSince = 0
  const look = () => {
    const { buffered, currentTime, readyState } = video
    const starts = Array.from({ length: buffered.length }, (_, i) => buffered.start(i))
    const end = starts.find((start, i) => i > 0 && start > playsSince + sameSeconds)
    if (end === undefined || buffered.end(starts.indexOf(end) - 1) > currentTime + nearSeconds) return
    const isSilent = readyState < HTMLMediaElement.HAVE_FUTURE_DATA
    // Exactly at the hole's end, mpegts.js would think that nothing has come yet, and throw the buffer away.
    if (isSilent || currentTime >= end) video.currentTime = Math.max(end, currentTime) + sameSeconds
  }
  const { signal } = listening
  video.addEventListener('seeking', () => (playsSince = video.currentTime), { signal })
  for (const type of ['timeupdate', 'waiting', 'progress']) video.addEventListener(type, look, { signal })
  return () => listening.abort()
}
