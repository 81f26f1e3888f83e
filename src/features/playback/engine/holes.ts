/** More than a picture's time. */
const nearSeconds = 0.1
/** Times come back rounded. */
const sameSeconds = 0.001

/**
 * Leads a `<video>` past holes in what has come, as where another encoder takes over. By itself the picture stands before them
 * for ever, mostly while its sound goes on. Gives the way to stop.
 */
export function passHoles(video: HTMLVideoElement): () => void {
  const listening = new AbortController()
  let playsSince = 0
  const look = () => {
    const { buffered, currentTime } = video
    for (let next = buffered.length - 1; next > 0; next--) {
      const start = buffered.start(next)
      if (start < playsSince + sameSeconds || buffered.end(next - 1) > currentTime + nearSeconds) continue
      video.currentTime = Math.max(start, currentTime)
      return
    }
  }
  const { signal } = listening
  video.addEventListener('seeking', () => (playsSince = video.currentTime), { signal })
  for (const type of ['timeupdate', 'waiting', 'progress']) video.addEventListener(type, look, { signal })
  return () => listening.abort()
}
