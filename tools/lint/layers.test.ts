import { expect, test } from 'vitest'
import { packageRefusal, refusal } from './layers.ts'

for (const [file, imported, isRefused] of [
  ['src/core/log/logger.ts', 'node:fs', true],
  ['src/core/log/logger.ts', 'fs', true],
  ['src/platform/node/files.ts', 'node:fs', false],
  ['src/platform/page/connection.ts', 'src/platform/node/files.ts', true],
  ['src/platform/page/connection.ts', 'src/platform/contracts.ts', false],
  ['src/database/schema.ts', 'src/main.tsx', true],
  ['src/features/live/presentation/live_tv_screen.tsx', 'tools/seed.ts', true],
  ['src/host/launcher/main.ts', 'tools/system_packages.mjs', false],
  ['src/features/live/application/channel_moves.ts', 'src/features/library/application/channel_lists.ts', false],
  ['src/features/library/application/channel_lists.ts', 'src/features/live/application/channel_moves.ts', true],
  ['src/features/live/presentation/preview_pane.tsx', 'src/features/playback/engine/media3_engine.ts', true],
  ['src/features/live/presentation/preview_pane.tsx', 'src/features/playback/player_engine.ts', false],
  ['src/features/playback/engine/media3_engine.ts', 'src/features/playback/application/players.ts', true],
  ['src/features/live/application/channel_moves.ts', 'src/features/library/shared/channel_title.tsx', true],
  ['src/features/live/application/channel_moves.ts', 'src/features/locations.ts', false],
  ['src/host/workers/catalogue.ts', 'src/features/catalogue/data/m3u_parser.ts', false],
  ['src/host/workers/catalogue.ts', 'src/features/live/presentation/live_tv_screen.tsx', true],
  ['src/app/app_root.tsx', 'src/features/live/presentation/live_tv_screen.tsx', false],
] as const) {
  test(`${file} ${isRefused ? "can't" : 'can'} import ${imported}`, () => {
    expect(refusal(file, imported) !== null).toBe(isRefused)
  })
}

test('the core knows no package but React', () => {
  expect(packageRefusal('src/core/network/http.ts', 'ws')).not.toBeNull()
  expect(packageRefusal('src/core/state/react.tsx', 'react')).toBeNull()
  expect(packageRefusal('src/host/host.ts', 'ws')).toBeNull()
})
