/** More than a picture's time. */
const nearSeconds = 0.1
/** Times come back rounded. */
const sameSeconds = 0.001

/**
 * Leads a `<video>` past holes in what has come, as where another encoder takes over: its picture stands before them for ever.
 * As long as there is sound, that goes on. Gives the way to stop.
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
    // Exactly at its end the library would take it for a place that hasn't come, and throw all away.
    if (isSilent || currentTime >= end) video.currentTime = Math.max(end, currentTime) + sameSeconds
  }
  const { signal } = listening
  video.addEventListener('seeking', () => (playsSince = video.currentTime), { signal })
  for (const type of ['timeupdate', 'waiting', 'progress']) video.addEventListener(type, look, { signal })
  return () => listening.abort()
}
