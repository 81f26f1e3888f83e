import { afterEach, expect, test } from 'vitest'
import { configureLogger } from '../core/log/logger.ts'
import { BootTimeline } from './boot_timeline.ts'
import { runDeferredBootSteps } from './deferred_boot.ts'

afterEach(() => configureLogger({ threshold: 'warning' }))

test('steps run one after another, and one that fails is logged and leaves the others alone', async () => {
  const lines: string[] = []
  configureLogger({ print: (line) => lines.push(line) })
  const timeline = new BootTimeline()
  const ran: string[] = []
  const step = (label: string, isBroken = false) => ({
    label,
    async run() {
      ran.push(`${label} begins`)
      await new Promise((resolve) => setTimeout(resolve))
      if (isBroken) throw new Error('disk full')
      ran.push(`${label} ends`)
    },
  })
  await runDeferredBootSteps([step('first'), step('purge', true), step('last')], timeline)
  expect(ran).toEqual(['first begins', 'first ends', 'purge begins', 'last begins', 'last ends'])
  expect(lines).toContain('│ purge failed: Error: disk full')
  expect(timeline.entries.map(({ label, status }) => `${label.replace(/\d+/, 'N')} ${status}`)).toEqual([
    'first ok',
    'purge inProgress',
    'purge FAILED: Error: disk full error',
    'last ok',
    'deferred boot finished at Nms ok',
  ])
})
