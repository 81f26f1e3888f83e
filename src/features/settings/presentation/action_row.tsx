import { useTransition } from 'react'
import { SpinningIcon } from '../../../ui/controls/marks.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { SettingRow, type SettingRowProps } from './settings_rows.tsx'
import styles from './settings_rows.module.css'

/** A row that starts a task which takes a while. Further presses do nothing until the task has ended. */
export function ActionRow({
  action,
  run,
  ...row
}: Omit<SettingRowProps, 'trailing' | 'onSelect' | 'hasControls'> & {
  /** `label` says what pressing does. `busyLabel` is shown in its place while the task runs. */
  action: { icon: IconName; label: string; busyLabel?: string }
  run: () => Promise<void>
}) {
  const [isRunning, start] = useTransition()
  return (
    <SettingRow
      {...row}
      hasControls
      trailing={
        <span className={styles.action} aria-disabled={isRunning}>
          {isRunning ? <SpinningIcon name="working" size={18} /> : <Icon name={action.icon} size={18} />}
          {isRunning ? (action.busyLabel ?? action.label) : action.label}
        </span>
      }
      onSelect={() => {
        if (!isRunning) start(run)
      }}
    />
  )
}
