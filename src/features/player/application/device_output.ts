import { state } from '../../../core/state/container.ts'

/** How loud everything is that plays here, from 0 to 1. */
export const deviceVolume = state('deviceVolume', 1)
