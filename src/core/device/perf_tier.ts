const devicePerfTiers = ['high', 'medium', 'low'] as const
export type DevicePerfTier = (typeof devicePerfTiers)[number]

/** How fast the device draws, from the time that each of its frames took. */
export function classifyPerfTier(frameTimesUs: readonly number[]): DevicePerfTier {
  if (frameTimesUs.length < 20) return 'medium'
  const median = frameTimesUs.toSorted((a, b) => a - b)[Math.floor(frameTimesUs.length / 2)]!
  if (median < 8000) return 'high'
  return median < 20_000 ? 'medium' : 'low'
}

/** Reads a stored tier. Null if another build of the app measured it. */
export function parsePerfTier(stored: string | null, buildNumber: string): DevicePerfTier | null {
  return devicePerfTiers.find((tier) => stored === formatPerfTier(tier, buildNumber)) ?? null
}

export function formatPerfTier(tier: DevicePerfTier, buildNumber: string): string {
  return `${tier}|${buildNumber}`
}
