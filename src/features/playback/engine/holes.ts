/** From this distance on, the picture counts as having reached a hole. One frame lasts slightly less. */
const nearSeconds = 0.1
/** Times that differ by less than this count as the same, since the browser rounds them. */
const sameSeconds = 0.001

/**
 * Makes a `<video>` jump over holes in its buffer, where it would otherwise stop for ever. Holes appear when a channel
 * changes its encoder. Sound that continues through a hole is still played. Returns the function that ends this.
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
    // Goes slightly beyond the hole's end: exactly there, mpegts.js would take the buffer for empty and throw it away.
    if (isSilent || currentTime >= end) video.currentTime = Math.max(end, currentTime) + sameSeconds
  }
  const { signal } = listening
  video.addEventListener('seeking', () => (playsSince = video.currentTime), { signal })
  for (const type of ['timeupdate', 'waiting', 'progress']) video.addEventListener(type, look, { signal })
  return () => listening.abort()
}
