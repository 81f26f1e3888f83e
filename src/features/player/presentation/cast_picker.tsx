import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import type { CastDevice } from '../../../platform/contracts.ts'
import { platform } from '../../../platform/services.ts'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { OptionList } from '../../../ui/popups/option_picker.tsx'
import { useClosePopup } from '../../../ui/popups/popups.tsx'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { castDevices, isCasting, playOnReceiver } from '../../playback/application/casting.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import { paneController } from '../../playback/application/players.ts'
import styles from './cast_picker.module.css'
import { castTexts } from '../../playback/shared/cast_texts.ts'

/** Lists the receivers in the local network. The chosen one goes on with the source, and the player here stands by. */
export function CastPicker({ source }: { source: PlaybackSource }) {
  const c = useContainer()
  const close = useClosePopup()
  const text = castTexts(useLanguage())
  const [isConnecting, setConnecting] = useState(false)
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => void (isOpen.current = false)
  }, [])

  const connect = async (deviceId: string) => {
    const { casting } = c.read(platform)
    setConnecting(true)
    const hasSession = await casting.connect(deviceId)
    if (!isOpen.current) {
      if (hasSession) await casting.endSession()
      return
    }
    if (hasSession) {
      const player = c.read(paneController(0))
      const { positionMs } = player
      // Closes the stream here first, since many accounts allow only one.
      await player.standBy()
      const isTaken = await playOnReceiver(c, source, positionMs)
      // If casting was ended meanwhile, the receiver hasn't refused the source.
      if (isTaken || !c.read(isCasting)) {
        if (isOpen.current) close()
        return
      }
      await casting.endSession()
    }
    showAppSnackBar(c, hasSession ? text.refused : text.notConnected)
    setConnecting(false)
  }
  return (
    <div className={styles.picker}>
      <h2 className={styles.title}>
        <Icon name="cast" size={24} />
        {text.castTo}
      </h2>
      {isConnecting ? (
        <Waiting>{text.connecting}</Waiting>
      ) : (
        <Devices onChoose={(id) => void connect(id).catch(reportError)} />
      )}
    </div>
  )
}

function Devices({ onChoose }: { onChoose: (deviceId: string) => void }) {
  const text = castTexts(useLanguage())
  const devices = useWatch(castDevices)
  if (devices.status === 'loading') return <Waiting>{text.searching}</Waiting>
  if (devices.status === 'error' || devices.value.length === 0) {
    return (
      <div className={styles.none} role="status">
        <Icon name="cast" size={36} />
        <div className={styles.noneFound}>{text.noneFound}</div>
        <div className={styles.hint}>{text.sameNetwork}</div>
      </div>
    )
  }
  return (
    <OptionList
      options={devices.value.map(optionOf)}
      value={null}
      zoneId="player.castDevices"
      className={styles.devices}
      onChoose={({ value }) => onChoose(value!)}
    />
  )
}

const optionOf = ({ id, name, model }: CastDevice) => ({
  value: id as string | null,
  label: name,
  description: model ?? undefined,
})

const Waiting = ({ children }: { children: ReactNode }) => (
  <div className={styles.waiting} role="status">
    <SpinningIcon name="working" size={20} />
    {children}
  </div>
)
