import { provider, state } from '../core/state/container.ts'
import type { AppDatabase } from '../database/app_database.ts'
import type { RemoteServices } from '../platform/calls/peer.ts'
import type { Platform } from '../platform/contracts.ts'

const notConnected = (name: string) => () => {
  throw new Error(`${name} is used before the start-up has connected it`)
}

/** The services of the machine that the program runs on. */
export const platform = provider<RemoteServices<Platform>>('platform', notConnected('platform'))

export const appDatabase = provider<AppDatabase>('appDatabase', notConnected('appDatabase'))

/** The device is a television; false until start-up has asked. */
export const televisionFlag = state('televisionFlag', false)
