import { useEffect, useRef, useState } from 'react'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Recording } from '../../../database/records.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { directionOf } from '../../../ui/focus/focus_zone.ts'
import { keyPressOf } from '../../../ui/focus/keys.ts'
import { whenUserActs } from '../../../ui/focus/user_acts.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useIsNothingThere } from './nothing_yet.ts'
import { RecordingFacts } from './recording_facts.tsx'
import row from './recording_row.module.css'
import { recordingStateText, recordingTitle } from './recording_texts.ts'
import styles from './running_card.module.css'

/**
 * How long the card ignores presses once it has the focus. The second of two quick presses must not stop a recording.
 * But OK works at once if an arrow has led to the card, since the user means this recording then.
 */
const restMs = 500
/** How long a new card ignores presses that may have been meant for the card before it. */
const nextRestMs = 2000

/** The card of a recording that runs, with its duration and size. OK stops the recording. */
export function RunningCard({
  recording,
  isMasked,
  isNext,
  node,
  stop,
}: {
  recording: Recording
  isMasked: boolean
  /** Whether the recording has taken the place of another one on the card. */
  isNext: boolean
  node: FocusNode
  stop: () => void
}) {
  const language = useLanguage()
  const text = texts(language)
  const [tapCountsFrom] = useState(() => performance.now() + (isNext ? nextRestMs : restMs))
  const okCountsFrom = useRef(tapCountsFrom)
  useEffect(() => {
    let isArrow = false
    const stopHearing = whenUserActs((act) => {
      isArrow = act instanceof KeyboardEvent && directionOf(keyPressOf(act).key) !== null
    })
    const stopListening = node.listen((hasFocus) => {
      if (hasFocus) okCountsFrom.current = isArrow ? 0 : Math.max(tapCountsFrom, performance.now() + restMs)
    })
    return () => {
      stopHearing()
      stopListening()
    }
  }, [node, tapCountsFrom])
  const pressIfDue = (from: number) => performance.now() >= from && stop()
  const { startedAt, channelNameAtRecordTime } = recording
  const title = recordingTitle(recording, isMasked, language)
  const isNothingThere = useIsNothingThere(recording)
  return (
    <FocusSurfaceButton
      node={node}
      label={`${text.recordingNow}: ${title}`}
      radius={12}
      className={styles.card}
      onSelect={() => pressIfDue(okCountsFrom.current)}
      onTap={() => pressIfDue(tapCountsFrom)}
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
        <RecordingFacts
          recording={recording}
          isMasked={isMasked}
          state={isNothingThere ? recordingStateText(recording, language, true) : <Elapsed since={startedAt!} />}
        />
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
  return formatClockDuration(now - since.getTime())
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
