import { AppLogger, logDebug } from '../log/logger.ts'
import { sha256Hex } from '../text/sha256.ts'

/**
 * The device's id for the web portal, in the form of a MAC address. A stored id is kept. A new one is made from the
 * machine's own id, or at random if the machine has none.
 */
export function deviceIdFrom(
  stored: unknown,
  machineId: string | null,
  randomBytes: () => Uint8Array = () => crypto.getRandomValues(new Uint8Array(6)),
): string {
  if (typeof stored === 'string' && /^[0-9A-F]{2}(?::[0-9A-F]{2}){5}$/.test(stored)) {
    if (!placeholders.includes(stored)) return stored
    AppLogger.warn('device id: discarding a cached placeholder id and re-deriving')
  }
  if (machineId) {
    const id = inPairs(sha256Hex(machineId))
    if (!placeholders.includes(id)) return id
  }
  for (let attempt = 0; attempt < 8; attempt++) {
    const id = inPairs(Array.from(randomBytes(), (byte) => byte.toString(16).padStart(2, '0')).join(''))
    if (placeholders.includes(id)) continue
    logDebug('device id: derived from random fallback')
    return id
  }
  throw new Error('random device ID hit a rejected placeholder 8 times in a row')
}

const inPairs = (hex: string) => hex.slice(0, 12).toUpperCase().match(/../g)!.join(':')

/** Addresses that systems give to every program to hide the real one. As ids, they would be shared by many devices. */
const placeholders = ['02:00:00:00:00:00', '00:00:00:00:00:00', 'FF:FF:FF:FF:FF:FF']
