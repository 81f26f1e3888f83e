import { setHostSecret } from '../log/redaction.ts'
import type { SettingsStore } from './settings_store.ts'

const hostSecretKey = 'log.host_secret_v1'

/** All threads name hosts by the same secret. The host makes it with the first start, and again where it was damaged. */
export async function takeHostSecret(settings: SettingsStore) {
  const stored = settings.get(hostSecretKey)
  const isWhole = typeof stored === 'string' && /^[0-9a-f]{64}$/.test(stored)
  const secret = isWhole ? stored : crypto.getRandomValues(new Uint8Array(32)).toHex()
  setHostSecret(secret)
  if (!isWhole) await settings.set(hostSecretKey, secret)
}
