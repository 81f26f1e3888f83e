import type { ReactNode } from 'react'
import { useWatch } from '../../../core/state/react.tsx'
import { formatFileSize } from '../../../core/text/file_size.ts'
import type { Recording } from '../../../database/records.ts'
import { dayAndTime } from '../../../ui/clock_time.ts'
import { useLanguage } from '../../../ui/language.ts'
import styles from './recording_facts.module.css'
import { beginsAt } from './recording_texts.ts'

/** "One · Scheduled · Tomorrow, 20:15 · 1.5 GB": what tells recordings of one title apart. */
export function RecordingFacts({
  recording,
  isMasked,
  state,
}: {
  recording: Recording
  isMasked: boolean
  /** The recording's state in words, or for how long it has been running. */
  state: ReactNode
}) {
  const language = useLanguage()
  const time = useWatch(dayAndTime)(beginsAt(recording))
  const { programTitleAtRecordTime, channelNameAtRecordTime, fileSizeBytes } = recording
  return (
    <span className={styles.facts}>
      {/* Without a programme, the channel's name is the title above. */}
      {programTitleAtRecordTime !== null && !isMasked && (
        <>
          <bdi className={styles.long}>{channelNameAtRecordTime}</bdi>
          {' · '}
        </>
      )}
      <bdi className={styles.long}>{state}</bdi>
      {' · '}
      <bdi className={styles.whole}>{time}</bdi>
      {fileSizeBytes > 0 && (
        <>
          {' · '}
          <bdi className={styles.whole}>{formatFileSize(fileSizeBytes, language)}</bdi>
        </>
      )}
    </span>
  )
}
