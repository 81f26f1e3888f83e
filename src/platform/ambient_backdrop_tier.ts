import type { DevicePerfTier } from '../core/device/perf_tier.ts'
import { ambientBackdropSetting } from '../core/settings/app_settings.ts'
import { valueOr } from '../core/state/async.ts'
import { provider, state } from '../core/state/container.ts'
import { devicePerfTier } from './device_perf_tier.ts'

/** Set while a receiver plays: then nobody watches this screen, and it is drawn without a backdrop. */
export const isBackdropPaused = state('isBackdropPaused', false)

/** How elaborate the backdrop behind pages is: as the user has set it, or else as much as the device can draw. */
export const ambientBackdropTier = provider('ambientBackdropTier', (ref): DevicePerfTier => {
  if (ref.watch(isBackdropPaused)) return 'low'
  const mode = ref.watch(ambientBackdropSetting)
  if (mode !== 'auto') return mode === 'on' ? 'high' : 'low'
  return valueOr(ref.watch(devicePerfTier), 'medium')
})
