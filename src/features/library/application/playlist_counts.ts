import { keyed } from '../../../core/state/container.ts'
import { fromDatabase } from '../../../platform/services.ts'

export const playlistChannelCount = keyed('playlistChannelCount', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.channels.countChannels, [playlistId]),
)

/** How many of the playlist's channels have a guide. */
export const playlistMatchedChannelCount = keyed('playlistMatchedChannelCount', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.epgProgrammes.countMatchedChannels, [playlistId]),
)

export const playlistProgrammeCount = keyed('playlistProgrammeCount', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.epgProgrammes.countProgrammes, [playlistId]),
)
