import { bufferSizeSetting, hardwareDecodeSetting } from '../../../core/settings/app_settings.ts'
import { provider, type Ref } from '../../../core/state/container.ts'
import { createPlayerEngine } from '../engine/create_engine.ts'
import type { PlayerEngine } from '../player_engine.ts'

export { bufferBytesForSeconds } from '../engine/buffer_size.ts'
export { playerBackend } from '../engine/create_engine.ts'

/** Builds engines for the present settings. When these change, another factory takes its place. */
export interface EngineFactory {
  readonly bufferSeconds: number
  readonly hardwareDecoding: boolean
  build(): Promise<PlayerEngine>
}

export const mainEngineFactory = provider('mainEngineFactory', (ref: Ref<EngineFactory>): EngineFactory => {
  const options = {
    bufferSeconds: ref.watch(bufferSizeSetting),
    hardwareDecoding: ref.watch(hardwareDecodeSetting),
  }
  return { ...options, build: () => createPlayerEngine(ref.container, 'fullScreen', options) }
})

export const previewEngineFactory = provider('previewEngineFactory', ({ container }): EngineFactory => {
  const options = { bufferSeconds: 4, hardwareDecoding: true }
  return { ...options, build: () => createPlayerEngine(container, 'lean', options) }
})
