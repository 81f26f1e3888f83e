const hourMs = 3_600_000

/** The choices for how old a playlist's guide may get, from the shortest to the longest. */
export const playlistGuideIntervals = {
  h1: hourMs,
  h3: 3 * hourMs,
  h6: 6 * hourMs,
  h12: 12 * hourMs,
  daily: 24 * hourMs,
}
export type PlaylistGuideInterval = keyof typeof playlistGuideIntervals

/** The choice that a stored interval comes closest to, on a tie the shorter one. */
export function nearestGuideInterval(storedMs: number): PlaylistGuideInterval {
  const distance = (interval: PlaylistGuideInterval) => Math.abs(playlistGuideIntervals[interval] - storedMs)
  const intervals = Object.keys(playlistGuideIntervals) as PlaylistGuideInterval[]
  return intervals.reduce((best, next) => (distance(next) < distance(best) ? next : best))
}
