import type { DevicePerfTier } from '../core/device/perf_tier.ts'
import { ambientBackdropSetting } from '../core/settings/app_settings.ts'
import { valueOr } from '../core/state/async.ts'
import { provider, state } from '../core/state/container.ts'
import { devicePerfTier } from './device_perf_tier.ts'

/** While a receiver plays, the device has nobody to please with an atmosphere. */
export const isBackdropPaused = state('isBackdropPaused', false)

/** How much of an atmosphere pages have behind them: as the user wishes, else as much as the device can draw. */
export const ambientBackdropTier = provider('ambientBackdropTier', (ref): DevicePerfTier => {
  if (ref.watch(isBackdropPaused)) return 'low'
  const mode = ref.watch(ambientBackdropSetting)
  if (mode !== 'auto') return mode === 'on' ? 'high' : 'low'
  return valueOr(ref.watch(devicePerfTier), 'medium')
})
