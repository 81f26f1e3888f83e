export type ConnectionUse = keyof typeof urgency

/**
 * The more urgent use gets the connection. Of two equally urgent streams neither ends the other, and the provider
 * decides which one plays.
 */
const urgency = {
  /** A recording that runs. What it misses is lost. */
  recording: 6,
  /** A recording that is about to start. It can wait until one that runs has ended. */
  nextRecording: 5,
  /** A running recording that gives way to another one: its programme is over, or it began after that one. */
  laterRecording: 4,
  /** Another program or a receiver that is about to start. It asks the provider only once, so pictures give way. */
  launch: 3,
  picture: 2,
  /** A receiver that plays a stream of ours. Opening a picture here doesn't end it. */
  receiver: 2,
  /** The picture without sound, where two play side by side. */
  secondPicture: 1,
  /** Another program that we have started. It plays in its own window, and gives way to whatever is opened next. */
  program: 0,
} as const

/**
 * Who may use an account's connections: whether a new stream plays or waits, and which open ones give way to it. `open`
 * lists the oldest first. If several open streams are equally urgent, the oldest gives way first.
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

/** The limit, or null if the account has none, which providers write as 0 or -1. */
export const knownLimit = (limit: number | null): number | null => (limit !== null && limit >= 1 ? limit : null)
