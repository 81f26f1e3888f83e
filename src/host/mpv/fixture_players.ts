import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import koffi from 'koffi'
import { httpTransport } from '../../platform/node/http_transport.ts'
import { ProgramFiles } from '../files.ts'
import { MediaServer } from '../media/media_server.ts'
import { ProviderConnections } from '../media/provider_connections.ts'
import { MpvPlayers } from './mpv_players.ts'

export function isLibmpvMissing(): boolean {
  try {
    koffi.load('libmpv.so.2')
    return false
  } catch {
    return true
  }
}

/** Players as the host has them, for tests, with a media server. Their pictures may be read by a page at port 1. */
export async function fixturePlayers() {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-players-'))
  const files = new ProgramFiles(folder)
  const services = {
    connections: new ProviderConnections(httpTransport, {
      resolveStreamHost: async (address, headers) => ({ address, headers: { ...headers } }),
    }),
    locateFile: (path: string) => files.locate(path),
  }
  const media = new MediaServer(services, 'key')
  const mediaPort = await media.listen()
  media.admitPage(1)
  const mpv = new MpvPlayers(services, media)
  return {
    folder,
    mediaPort,
    mpv,
    async [Symbol.asyncDispose]() {
      await mpv.close()
      await media.close()
      await rm(folder, { recursive: true })
    },
  }
}
