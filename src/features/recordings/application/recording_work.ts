import { recordingService } from '../../../platform/services.ts'
import type { RecordingControl } from './recording_control.ts'

declare module '../../../platform/contracts.ts' {
  interface RecordingServices {
    recordings: RecordingControl
  }
}

/** Captures and their alarms, in the `recordings` worker. */
export const recordingControl = recordingService('recordings')
