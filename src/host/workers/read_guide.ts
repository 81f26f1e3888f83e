import type { ReadGuide } from '../../features/epg/application/guide_import.ts'
import { throughThread } from '../../platform/node/stream_thread.ts'

/** Reads a feed in a thread of its own, so that writing the last programmes and reading the next go side by side. */
export const readGuide: ReadGuide = (feed, request) =>
  throughThread(new URL('./guide_reader.ts', import.meta.url), feed, request)
