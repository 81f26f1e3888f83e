import { recordingService } from '../../../platform/services.ts'
import type { RecordingControl } from './recording_control.ts'

/** Captures and their alarms, in the `recordings` worker. */
export const recordingControl = recordingService<RecordingControl>('recordings')
