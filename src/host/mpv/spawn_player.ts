import { fork } from 'node:child_process'
import type { Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import { Peer, type Remote } from '../../platform/calls/peer.ts'
import { processWire } from '../../platform/node/process_wire.ts'
import type { MpvPlayer } from './player.ts'
import type { PlayerStarter } from './player_process.ts'

export interface PlayerProcess {
  readonly id: number
  readonly starter: Remote<PlayerStarter>
  /** Can be called once `starter.run` has begun. */
  readonly player: Remote<MpvPlayer>
  /** Gives the process our connection to the page, on which it sends the head of the answer, and then the pictures. */
  sendPictures(connection: Socket, head: string): void
  kill(): void
}

/** Starts a process that has loaded libmpv. Fails where the library is missing. */
export async function spawnPlayer(): Promise<PlayerProcess> {
  const child = fork(fileURLToPath(new URL('./player_process.ts', import.meta.url)), {
    execArgv: [],
    // libmpv has to use us as its proxy, even if the user keeps other programs from using one.
    env: { ...process.env, MALLOC_ARENA_MAX: '2', no_proxy: undefined },
    // The output is dropped, since libmpv's sound libraries write complaints there that can't be switched off.
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const peer = new Peer(processWire(child))
  const starter = peer.service<PlayerStarter>('starter')
  const kill = () => void child.kill('SIGKILL')
  try {
    await starter.load()
  } catch (error) {
    kill()
    throw error
  }
  return {
    id: child.pid!,
    starter,
    player: peer.service('player'),
    sendPictures: (connection, head) => child.send({ head }, connection, () => {}),
    kill,
  }
}
