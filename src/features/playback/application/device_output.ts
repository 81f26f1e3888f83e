import { state } from '../../../core/state/container.ts'

/** The volume of everything that plays here, from 0 to 1. */
export const deviceVolume = state('deviceVolume', 1)

/** How bright the page is while the player is open, up to 1. Never 0, which would be black. */
export const screenBrightness = state('screenBrightness', 1)

export const outputLevels = {
  volume: { value: deviceVolume, lowest: 0 },
  brightness: { value: screenBrightness, lowest: 0.01 },
}
export type OutputLevel = keyof typeof outputLevels

/** The level that a finger is changing at this moment. */
export const changingLevel = state<OutputLevel | null>('changingLevel', null)
