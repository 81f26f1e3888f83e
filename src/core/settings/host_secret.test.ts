import { expect, test } from 'vitest'
import { hostFingerprint } from '../log/redaction.ts'
import { sha256Hex } from '../text/sha256.ts'
import { fixtureSettings } from './fixture_settings.ts'
import { takeHostSecret } from './host_secret.ts'
import type { PreferenceValue } from './preferences.ts'

test('a host has one name in all runs of an installation, which nobody else can work out', async () => {
  const nameAfterStart = async (stored: Record<string, PreferenceValue>) => {
    await takeHostSecret(await fixtureSettings(stored))
    return hostFingerprint('192.168.1.1')
  }
  const stored: Record<string, PreferenceValue> = {}
  const name = await nameAfterStart(stored)
  expect(await nameAfterStart({})).not.toBe(name)
  expect(await nameAfterStart(stored)).toBe(name)

  const key = Object.keys(stored)[0]!
  for (const damaged of ['', 7, 'ab'.repeat(8)]) {
    stored[key] = damaged
    const anew = await nameAfterStart(stored)
    expect([name, sha256Hex(`${damaged}192.168.1.1`).slice(0, 8)]).not.toContain(anew)
    expect(await nameAfterStart(stored)).toBe(anew)
  }
})
