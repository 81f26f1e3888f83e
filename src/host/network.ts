import { parseEnvironment } from '../core/environment.ts'
import { AppLogger } from '../core/log/logger.ts'
import { createNetworkRecoveryProbe, DohResolver, dohEndpoints } from '../core/network/doh_resolver.ts'
import { NetworkHealthMonitor } from '../core/network/network_health.ts'
import { DiskRoom, pictureFolder } from '../platform/node/disk_room.ts'
import { httpTransport } from '../platform/node/http_transport.ts'
import { ProgramFiles } from './files.ts'
import { HostLookup } from './host_lookup.ts'
import { ImageCache } from './images/image_cache.ts'
import { NetworkProbe } from './network_probe.ts'

/** Makes the services of the network, which the page and all workers share. */
export async function networkServices(home: string, room = new DiskRoom(home)) {
  const environment = { ...parseEnvironment(await readEnvironmentFile(home)), ...process.env }
  const networkHealth = new NetworkHealthMonitor(createNetworkRecoveryProbe(httpTransport, environment))
  const hostLookup = new HostLookup(new DohResolver(httpTransport, dohEndpoints(environment), networkHealth))
  const images = new ImageCache(
    pictureFolder(home),
    httpTransport,
    (host) => hostLookup.resolve(host),
    networkHealth,
    () => room.keepsPictures,
  )
  const networkProbe = new NetworkProbe(httpTransport, environment)
  return { networkHealth, hostLookup, images, networkProbe }
}

async function readEnvironmentFile(home: string): Promise<string> {
  try {
    return (await new ProgramFiles(home).readText('.env')) ?? ''
  } catch (error) {
    AppLogger.warn('failed to load .env for the network', error)
    return ''
  }
}
