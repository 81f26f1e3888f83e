/** What a connection to a provider is for. */
export type ConnectionUse = keyof typeof urgency

/** Who is more urgent has the connection. Of two that are alike neither ends the other, and the provider decides. */
const urgency = {
  /** What isn't recorded now is lost. */
  recording: 6,
  /** It can still wait until one that runs has ended. */
  nextRecording: 5,
  /** A recording that runs, and gives way to the next one: its programme is over, or it has begun later. */
  laterRecording: 4,
  /** A player that isn't ours is about to open a stream, and asks its provider only once. */
  launch: 3,
  picture: 2,
  /** It plays, and whoever looks for something here doesn't end it. */
  receiver: 2,
  /** The one of two pictures that isn't heard. */
  secondPicture: 1,
  /** It plays in a window of its own, and gives way to what is opened next. */
  program: 0,
} as const

/**
 * Who may use an account's connections: whether a new stream plays or waits, and which open ones give way to it. `open` has
 * the oldest first, which also goes first.
 */
export function shareConnections<T extends { readonly use: ConnectionUse }>(
  open: readonly T[],
  wanted: ConnectionUse,
  limit: number | null,
): { waits: boolean; givesWay: T[] } {
  const most = knownLimit(limit) ?? Infinity
  const isBefore = ({ use }: T) => urgency[use] > urgency[wanted]
  if (open.filter(isBefore).length >= most) return { waits: true, givesWay: [] }
  const givesWay = open
    .filter(({ use }) => urgency[use] < urgency[wanted])
    .sort((a, b) => urgency[a.use] - urgency[b.use])
    .slice(0, Math.max(0, open.length + 1 - most))
  return { waits: false, givesWay }
}

/** Providers write 0 or -1 where there is none. */
export const knownLimit = (limit: number | null): number | null => (limit !== null && limit >= 1 ? limit : null)
