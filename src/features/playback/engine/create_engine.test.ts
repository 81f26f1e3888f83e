import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { platform } from '../../../platform/services.ts'
import { configureLogger } from '../../../core/log/logger.ts'
import { Container } from '../../../core/state/container.ts'
import { createPlayerEngine } from './create_engine.ts'

beforeEach(() => {
  configureLogger({ print: () => {} })
  vi.useFakeTimers()
})
afterEach(() => vi.useRealTimers())

test('an engine whose player does not start leaves nothing running', async () => {
  const mpv = { load: async () => {}, run: () => Promise.reject(new Error('no process')) }
  const services = { mpv, media: { port: async () => 1 } }
  const c = new Container().override(platform, () => services as never)
  await expect(createPlayerEngine(c, 'probe')).rejects.toThrow('no process')
  expect(vi.getTimerCount()).toBe(0)
})
