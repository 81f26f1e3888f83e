import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { PreferencesService } from '../core/settings/preferences.ts'
import { startHost } from './host.ts'

test('what is set just before the program ends is kept', async () => {
  const home = await mkdtemp(join(tmpdir(), 'qorvane-host-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const host = await startHost({ home, port: 0, key: 'key', pageFolder: home })
  const preferences = host.services.preferences as PreferencesService
  const kept = Array.from({ length: 100 }, (_, number) => preferences.write('last', number))
  await host.close()
  expect(JSON.parse(await readFile(join(home, 'preferences.json'), 'utf8'))).toMatchObject({ last: kept.length - 1 })
})
