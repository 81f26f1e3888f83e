import { expect, test, vi } from 'vitest'
import { loading } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { appDatabase } from '../../../platform/services.ts'
import { guideWindowAround, guideWindowForDay } from '../application/guide_window.ts'
import { activeGuideRevision } from '../application/on_air.ts'
import { GuideScale, type GuideMetrics } from './guide_metrics.ts'
import { GuidePage } from './guide_page.ts'

test('after the rows were gone while the guide turned, Left still leads to earlier programmes', async () => {
  const findProgrammeBefore = vi.fn(() => new Promise(() => {}))
  const c = new Container()
    .override(appDatabase, () => ({ epgProgrammes: { findProgrammeBefore } }) as never)
    // No programmes ever load, so the first turn doesn't end by itself.
    .override(activeGuideRevision(1), () => loading)
  const page = new GuidePage(c, () => {})
  const now = new Date()
  const window = guideWindowAround(now)
  const channel = { id: 1, playlistId: 1, providerStreamId: 'a' } as ListedChannel
  const scale = new GuideScale({ pixelsPerMinute: 4, timelineWidth: 1000 } as GuideMetrics, window, window)
  page.show({ channels: [channel], scale })
  page.turnTo(window, now).catch(() => {})
  page.show(null)
  await page.turnTo(guideWindowForDay(now, now, window, now), now)
  page.show({ channels: [channel], scale })
  page.turnBack(channel, { start: now }).catch(() => {})
  expect(findProgrammeBefore).toHaveBeenCalled()
})
