import { AppLogger } from '../../../core/log/logger.ts'
import { forgetImages } from '../../../core/network/images.ts'
import type { Async } from '../../../core/state/async.ts'
import { provider, type Container, type Ref } from '../../../core/state/container.ts'
import { fromPromise } from '../../../core/state/sources.ts'
import type { StoredFiles } from '../../../platform/contracts.ts'
import { platform } from '../../../platform/services.ts'

/** The channel logos on the disk, counted anew each time a page begins to show them. */
export const storedLogos = provider(
  'storedLogos',
  (ref: Ref<Async<StoredFiles>>) => fromPromise(ref, () => ref.read(platform).images.storedLogos()),
  { keepMs: 0 },
)

/** Forgets all pictures, on the disk, in the browser and in memory, so that providers are asked for them again. */
export async function clearImageCaches(c: Container) {
  await c.read(platform).images.clearImageCache()
  await fetch('/image', { method: 'DELETE' })
  forgetImages()
  c.invalidate(storedLogos)
  AppLogger.info('image caches cleared by user')
}
