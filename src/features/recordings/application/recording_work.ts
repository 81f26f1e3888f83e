import { recordingService } from '../../../platform/services.ts'
import type { RecordingControl } from './recording_control.ts'

declare module '../../../platform/contracts.ts' {
  interface RecordingServices {
    recordings: RecordingControl
  }
}

/** Adds, stops and deletes recordings, by way of the `recordings` worker. */
export const recordingControl = recordingService('recordings')
