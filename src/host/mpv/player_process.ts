/** The process of a single player, so that a fault in libmpv ends nothing else. */
import type { Socket } from 'node:net'
import { Peer } from '../../platform/calls/peer.ts'
import type { MpvEvent, MpvOptions } from '../../platform/contracts.ts'
import { processWire } from '../../platform/node/process_wire.ts'
import type { MpvPlayer } from './player.ts'

const starter = {
  /** Loads the library, or fails with the reason. */
  async load() {
    await import('./player.ts')
  },
  /** Starts the player, offers it to the host as the service `player`, and runs it for ever. */
  async run(options: MpvOptions, tell: (event: MpvEvent) => void) {
    const { MpvPlayer } = await import('./player.ts')
    services.player = new MpvPlayer(options, tell)
    await services.player.run()
  },
}
export type PlayerStarter = typeof starter

const services: { starter: PlayerStarter; player?: MpvPlayer } = { starter }
new Peer(processWire(process), services as Record<string, object>)

// The host hands over a connection to the page. Pictures that went through the host would cost it a third of a core.
process.on('message', ({ head }: { head?: string }, connection?: Socket) => {
  if (head === undefined || !connection) return
  connection.write(head)
  services.player?.painter?.sendTo(connection)
})

// Ends at once, since an orderly exit could wait for libmpv.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
