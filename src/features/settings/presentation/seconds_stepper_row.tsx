import type { CSSProperties } from 'react'
import type { boundedSetting } from '../../../core/settings/setting.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { directionOf } from '../../../ui/focus/focus_zone.ts'
import type { KeyPress } from '../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import { SettingRow, type SettingRowProps } from './settings_rows.tsx'
import styles from './seconds_stepper_row.module.css'

/** A number of seconds, changed one by one: by Left and Right, which can be held, or by its buttons. */
export function SecondsStepperRow({
  setting,
  describe,
  current,
  ...row
}: Omit<SettingRowProps, 'subtitle' | 'current' | 'trailing' | 'onSelect' | 'hasControls'> & {
  setting: ReturnType<typeof boundedSetting>
  describe: (seconds: number) => string
  /** Puts the value into words, for the explanation beside the rows. */
  current: (seconds: number) => string
}) {
  const c = useContainer()
  const text = localizations(useLanguage())
  const seconds = useWatch(setting)
  const { lowest, highest } = setting
  const step = (by: number) => {
    // Counts from the setting itself: a held key may be ahead of what is drawn.
    const next = c.read(setting) + by
    if (next >= lowest && next <= highest) saveSettingWithNotice(c, setting, next).catch(reportError)
  }
  const onKey = ({ key, phase }: KeyPress) => {
    const direction = directionOf(key)
    if (phase === 'up' || (direction !== 'start' && direction !== 'end')) return false
    step(direction === 'end' ? 1 : -1)
    return true
  }
  const button = (by: 1 | -1, isPossible: boolean) => (
    <button
      type="button"
      tabIndex={-1}
      aria-label={text.seconds(seconds + by)}
      disabled={!isPossible}
      className={styles.button}
      onClick={(event) => {
        event.stopPropagation()
        step(by)
      }}
    >
      <span className={styles.face}>
        <Icon name={by > 0 ? 'add' : 'remove'} size={16} />
      </span>
    </button>
  )
  const share = (seconds - lowest) / (highest - lowest)
  return (
    <KeyRegion onKey={onKey}>
      <SettingRow
        {...row}
        hasControls
        subtitle={describe(seconds)}
        current={current(seconds)}
        trailing={
          <div className={styles.controls}>
            {button(-1, seconds > lowest)}
            <span className={styles.value} role="status">
              {text.seconds(seconds)}
            </span>
            {button(1, seconds < highest)}
            <span className={styles.bar} style={{ '--share': share } as CSSProperties} />
          </div>
        }
      />
    </KeyRegion>
  )
}
