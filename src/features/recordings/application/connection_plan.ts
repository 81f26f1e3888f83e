import type { Recording } from '../../../database/records.ts'
import { wakeAtOf } from './recording.ts'

export interface PendingWindow {
  /** The connection is needed from here on. */
  wakeAt: Date
  startAt: Date
  endAt: Date
  programmeEndAt: Date | null
}

/** What another recording gives up for a new one: its last minutes, or the seconds before its start. */
export interface Handover {
  id: number
  endAt?: Date
  wakeAt?: Date
}

export interface ConnectionPlan {
  window: PendingWindow
  handovers: readonly Handover[]
  /** The recordings with which the account would have too many connections. */
  conflicts: readonly Recording[]
}

/**
 * How a new recording finds room among those of its account. Programmes are recorded past their end: where that leaves too
 * few connections for what follows, the one hands over to the next.
 */
export function planConnections(wanted: PendingWindow, active: readonly Recording[], limit: number): ConnectionPlan {
  const window = { ...wanted }
  const handovers = new Map<Recording, Handover>()
  const others = active.map((recording) => ({
    recording,
    from: wakeAtOf(recording),
    until: recording.scheduledEndAt,
  }))

  const handOver = (other: (typeof others)[number]): boolean => {
    const { recording } = other
    // One that runs has told its end already.
    if (handovers.has(recording) || recording.status !== 'pending') return false
    if (recording.programmeEndAt && recording.programmeEndAt <= window.startAt) {
      window.wakeAt = later(window.wakeAt, recording.programmeEndAt)
      other.until = window.wakeAt
      handovers.set(recording, { id: recording.id, endAt: window.wakeAt })
      return true
    }
    if (window.programmeEndAt && window.programmeEndAt <= recording.scheduledStartAt) {
      window.endAt = later(other.from, window.programmeEndAt)
      other.from = window.endAt
      handovers.set(recording, { id: recording.id, wakeAt: window.endAt })
      return true
    }
    return false
  }

  for (;;) {
    const crowd = limit > 0 ? crowding(window, others, limit) : []
    if (!crowd.some(handOver)) {
      return { window, handovers: [...handovers.values()], conflicts: crowd.map(({ recording }) => recording) }
    }
  }
}

/** Who has a connection at a moment when there is none left for the new recording. One that ends then has none. */
function crowding<Use extends { from: Date; until: Date }>(
  { wakeAt, endAt }: PendingWindow,
  others: readonly Use[],
  limit: number,
): Use[] {
  const moments = [wakeAt, ...others.map(({ from }) => from).filter((from) => wakeAt < from && from < endAt)]
  const crowds = moments
    .map((moment) => others.filter(({ from, until }) => from <= moment && moment < until))
    .filter((open) => open.length >= limit)
  return [...new Set(crowds.flat())]
}

const later = (a: Date, b: Date) => (a > b ? a : b)
