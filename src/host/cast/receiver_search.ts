import { createSocket } from 'node:dgram'
import { networkInterfaces } from 'node:os'
import { AppLogger } from '../../core/log/logger.ts'
import { untilAborted } from '../../core/state/until_aborted.ts'
import type { CastDevice } from '../../platform/contracts.ts'
import { dnsQuestion, readDnsAnswer, readDnsTexts, recordTypes } from './dns_message.ts'

export interface FoundReceiver extends CastDevice {
  readonly address: string
  readonly port: number
}

export const castService = '_googlecast._tcp.local'
export const multicastDns = { address: '224.0.0.251', port: 5353 }
const askEveryMs = 3000

/** Asks the local network for receivers until the signal aborts. `found` hears of a receiver each time it answers. */
export async function searchReceivers(found: (receiver: FoundReceiver) => void, signal: AbortSignal) {
  const question = dnsQuestion(castService)
  const searches = ownAddresses().map((address) => {
    // Uses any free port instead of multicast DNS's own: the answers then come to this socket alone, even if other
    // programs listen at that port.
    const socket = createSocket('udp4')
    const ask = () => socket.send(question, multicastDns.port, multicastDns.address, () => {}) // asked again soon
    let timer: NodeJS.Timeout | undefined
    socket.on('error', (error) => {
      const hint = process.env.CAST_INTERFACE ? ' (CAST_INTERFACE must be an address of this machine)' : ''
      AppLogger.warn(`cast: startDiscovery failed: ${String(error)}${hint}`)
      clearInterval(timer)
    })
    socket.on('message', (message, { address: from }) => {
      for (const receiver of receiversIn(message, from)) found(receiver)
    })
    socket.bind(0, address, () => {
      try {
        // `address` may be a name, such as "localhost". The bound socket knows the numeric address.
        socket.setMulticastInterface(socket.address().address)
      } catch (error) {
        // Doesn't ask at all: through another interface, the question would go to another network.
        return void socket.emit('error', error as Error)
      }
      ask()
      timer = setInterval(ask, askEveryMs)
    })
    return () => {
      clearInterval(timer)
      socket.close()
    }
  })
  await untilAborted(signal)
  for (const stop of searches) stop()
}

/**
 * This machine's addresses in the networks where receivers may be. `CAST_INTERFACE` names the only one to search from.
 */
export function ownAddresses(): string[] {
  if (process.env.CAST_INTERFACE) return [process.env.CAST_INTERFACE]
  return Object.values(networkInterfaces()).flatMap((addresses = []) =>
    addresses.filter(({ family, internal }) => family === 'IPv4' && !internal).map(({ address }) => address),
  )
}

/** Reads the receivers in an answer. Each one answers for itself, so its address is where the answer came from. */
function receiversIn(message: Buffer, address: string): FoundReceiver[] {
  const records = readDnsAnswer(message)
  return records
    .filter(({ name, type, data }) => type === recordTypes.service && name.endsWith(castService) && data.length > 6)
    .map(({ name, data }) => {
      const described = records.find((record) => record.type === recordTypes.text && record.name === name)
      const texts = readDnsTexts(described?.data ?? Buffer.alloc(0))
      const instance = name.slice(0, -castService.length - 1)
      return {
        id: texts.get('id') ?? instance,
        name: texts.get('fn') ?? instance,
        model: texts.get('md') ?? null,
        address,
        port: data.readUInt16BE(4),
      }
    })
}
