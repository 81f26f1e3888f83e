import { setHostSecret } from '../log/redaction.ts'
import type { SettingsStore } from './settings_store.ts'

const hostSecretKey = 'log.host_secret_v1'

/**
 * Gives this thread the secret for hashes of hosts in logs, so that a host has the same hash in all threads. It is made
 * at the first start, and again if it was damaged.
 */
export async function takeHostSecret(settings: SettingsStore) {
  const stored = settings.get(hostSecretKey)
  const isWhole = typeof stored === 'string' && /^[0-9a-f]{64}$/.test(stored)
  const secret = isWhole ? stored : crypto.getRandomValues(new Uint8Array(32)).toHex()
  setHostSecret(secret)
  if (!isWhole) await settings.set(hostSecretKey, secret)
}
