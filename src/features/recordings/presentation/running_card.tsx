import { useEffect, useRef, useState } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { formatFileSize } from '../../../core/text/file_size.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Recording } from '../../../database/records.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import { useIsNothingThere } from './nothing_yet.ts'
import { haltRecording } from './recording_actions.tsx'
import row from './recording_row.module.css'
import { recordingStateText, recordingTitle } from './recording_texts.ts'
import styles from './running_card.module.css'

/** The second press of two quick ones, with which the user came here, mustn't end a recording. */
const restMs = 500

/** What records now, for how long and how much. OK ends it. */
export function RunningCard({
  recording,
  isMasked,
  node,
}: {
  recording: Recording
  isMasked: boolean
  node: FocusNode
}) {
  const c = useContainer()
  const language = useLanguage()
  const text = texts(language)
  const [shownAt] = useState(() => performance.now())
  const focusedAt = useRef(shownAt)
  useEffect(() => node.listen((hasFocus) => hasFocus && (focusedAt.current = performance.now())), [node])
  const stop = (since: number) => {
    if (performance.now() - since < restMs) return
    haltRecording(c, recording.id).catch((error: unknown) => tellFailure(c, error))
  }
  const { startedAt, fileSizeBytes, channelNameAtRecordTime } = recording
  const title = recordingTitle(recording, isMasked, language)
  const isNothingThere = useIsNothingThere(recording)
  return (
    <FocusSurfaceButton
      node={node}
      label={`${text.recordingNow}: ${title}`}
      radius={12}
      className={styles.card}
      onSelect={() => stop(focusedAt.current)}
      onTap={() => stop(shownAt)}
    >
      {isMasked ? (
        <span className={styles.lock}>
          <Icon name="lock" size={24} />
        </span>
      ) : (
        <ChannelLogoTile name={channelNameAtRecordTime} address={null} size={56} />
      )}
      <span className={row.texts}>
        <span className={styles.now}>
          <span className={styles.dot} /> {text.recordingNow}
        </span>
        <b className={row.title} dir="auto">
          {title}
        </b>
        <span className={row.state}>
          {startedAt && (
            <>
              <Elapsed since={startedAt} /> ·{' '}
            </>
          )}
          <bdi>
            {fileSizeBytes > 0 && formatFileSize(fileSizeBytes, language)}
            {isNothingThere && recordingStateText(recording, language, true)}
            {fileSizeBytes === 0 && !isNothingThere && !isMasked && channelNameAtRecordTime}
          </bdi>
        </span>
      </span>
      <span className={styles.stop}>{text.stop}</span>
    </FocusSurfaceButton>
  )
}

function Elapsed({ since }: { since: Date }) {
  const [now, setNow] = useState(() => Date.now())
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return <bdi>{formatClockDuration(now - since.getTime())}</bdi>
}

const texts = defineTexts({
  recordingNow: {
    en: 'Recording now',
    fr: 'Enregistrement en cours',
    es: 'Grabando ahora',
    ar: 'جارٍ التسجيل الآن',
  },
  stop: {
    en: 'Stop recording',
    fr: "Arrêter l'enregistrement",
    es: 'Detener grabación',
    ar: 'إيقاف التسجيل',
  },
})
