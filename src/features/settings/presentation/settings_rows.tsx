import { createContext, use, type ComponentProps, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { Setting } from '../../../core/settings/setting.ts'
import { state } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { CurrentValueLabel, SettingsRowCard } from '../../../ui/controls/settings_row_card.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusNeighbours } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useRowWindow, useWindowKeys, WindowedRows } from '../../../ui/lists/windowed_items.tsx'
import { useBackHandler, useNavigator } from '../../../ui/navigation/page.ts'
import { OptionList, showOptionPicker, type PickerOption } from '../../../ui/popups/option_picker.tsx'
import { saveSettingWithNotice } from '../../../ui/popups/setting_notice.ts'
import styles from './settings_rows.module.css'

export const railZone = 'settings.rail'
export const sectionZone = (section: string) => `settings.section.${section}`
const choicesZone = 'settings.choices'

/** The key of the row that the pane explains. Null while the focus is on the list of sections. */
export const explainedRow = state<string | null>('explainedRow', null)

/** The pane beside the rows; null where there is no room for it. */
export const PaneContext = createContext<HTMLElement | null>(null)

const RowContext = createContext<{ key: string; zoneId: string; node?: FocusNode }>({ key: '', zoneId: '' })

/** A section's rows, by their focus keys. A row that is false is left out. */
export function SettingsRows({
  zoneId,
  rows,
  neighbours,
}: {
  zoneId: string
  rows: Readonly<Record<string, ReactNode>>
  neighbours?: FocusNeighbours
}) {
  const c = useContainer()
  const shown = Object.entries(rows).filter(([, row]) => Boolean(row))
  return (
    <FocusZoneRegion
      zoneId={zoneId}
      memoryKey={{ scope: 'settings', section: zoneId }}
      itemKeys={shown.map(([key]) => key)}
      neighbours={{ start: railZone, end: choicesZone, ...neighbours }}
      onFocus={(key) => c.set(explainedRow, key)}
      className={styles.rows}
    >
      {(zone) =>
        shown.map(([key, row]) => (
          <RowContext key={key} value={{ key, zoneId, node: zone.nodeFor(key) }}>
            {row}
          </RowContext>
        ))
      }
    </FocusZoneRegion>
  )
}

/** Rows like those of `SettingsRows`, but thousands if need be: only those in view exist. */
export function LongSettingsRows<Row>({
  zoneId,
  rows,
  rowKey,
  children,
}: {
  zoneId: string
  rows: readonly Row[]
  rowKey: (row: Row) => string
  children: (row: Row) => ReactNode
}) {
  const c = useContainer()
  const window = useRowWindow()
  const itemKeys = useWindowKeys(rows, rowKey)
  return (
    <FocusZoneRegion
      zoneId={zoneId}
      memoryKey={{ scope: 'settings', section: zoneId }}
      itemKeys={itemKeys}
      neighbours={{ start: railZone }}
      reveal={(index) => window.reveal(index)}
      onFocus={(key) => c.set(explainedRow, key)}
    >
      {(zone) => (
        <WindowedRows window={window} items={rows} itemKeys={itemKeys} gap={12}>
          {(row) => {
            const key = rowKey(row)
            return (
              <RowContext value={{ key, zoneId, node: zone.nodeFor(key) }}>
                <div className={styles.rows}>{children(row)}</div>
              </RowContext>
            )
          }}
        </WindowedRows>
      )}
    </FocusZoneRegion>
  )
}

type CardProps = Omit<ComponentProps<typeof SettingsRowCard>, 'node'>

export interface SettingRowProps extends CardProps {
  /** What the setting is for, if the row itself doesn't say enough. */
  help?: string
  /** The present value in words, shown with the explanation. */
  current?: string
  /** Shown in the pane in place of the explanation. */
  pane?: ReactNode
}

export function SettingRow({ help, current, pane, ...card }: SettingRowProps) {
  const { key, node } = use(RowContext)
  return (
    <>
      <SettingsRowCard {...card} node={node} />
      <PaneContent rowKey={key}>
        {pane ?? <HelpCard title={card.title} body={help ?? card.subtitle} current={current} />}
      </PaneContent>
    </>
  )
}

/** Shows its children in the pane for as long as the pane explains the row of this key. */
export function PaneContent({ rowKey, children }: { rowKey: string; children: ReactNode }) {
  const pane = use(PaneContext)
  const isExplained = useWatch(explainedRow, (key) => key === rowKey)
  return pane && isExplained && createPortal(<div className={styles.pane}>{children}</div>, pane)
}

export function HelpCard({ title, body, current }: { title?: string; body?: string; current?: string }) {
  const text = texts(useLanguage())
  return (
    <div className={styles.help}>
      {current && <CurrentValueLabel value={current} caption={text.current} />}
      {title && (
        <h2 className={styles.helpTitle} dir="auto">
          {title}
        </h2>
      )}
      <p className={styles.helpBody}>{body}</p>
    </div>
  )
}

/** A setting that is on or off, changed by pressing the row. */
export function SettingsSwitchRow({
  setting,
  value,
  states,
  askFirst,
  onSaved,
  ...row
}: Omit<SettingRowProps, 'subtitle' | 'trailing' | 'onSelect' | 'current'> & {
  setting: Setting<boolean> | Setting<boolean | null>
  value: boolean
  /** What the row says while it is on, and while it is off. */
  states: readonly [on: string, off: string]
  /** Called before the new value is saved. If it resolves with false, the setting stays as it is. */
  askFirst?: (value: boolean) => Promise<boolean>
  onSaved?: (value: boolean) => void
}) {
  const c = useContainer()
  const text = texts(useLanguage())
  const change = async () => {
    if (askFirst && !(await askFirst(!value))) return
    if (await saveSettingWithNotice<boolean>(c, setting as Setting<boolean>, !value)) onSaved?.(!value)
  }
  return (
    <SettingRow
      {...row}
      subtitle={states[value ? 0 : 1]}
      current={value ? text.on : text.off}
      trailing={<span className={styles.switch} role="switch" aria-checked={value} />}
      onSelect={() => {
        change().catch(reportError)
      }}
    />
  )
}

/** A setting with several options. They are offered in a popup, or beside the row where the page has room for that. */
export function SettingsPickerRow<Value>({
  options,
  value,
  choosesBeside = false,
  onChoose,
  ...row
}: Omit<SettingRowProps, 'trailing' | 'onSelect' | 'active' | 'current'> & {
  options: readonly PickerOption<Value>[]
  value: Value
  choosesBeside?: boolean
  /** Called when the user has chosen a value other than the present one. */
  onChoose: (value: Value) => Promise<unknown>
}) {
  const navigator = useNavigator()
  const { key, zoneId } = use(RowContext)
  const isBeside = use(PaneContext) !== null && choosesBeside
  const isExplained = useWatch(explainedRow, (one) => one === key)
  useBackHandler(() => {
    if (!isBeside || !isExplained || !focusRegistry.lookup(choicesZone)?.regionNode.hasFocus) return false
    focusRegistry.focusZone(zoneId).catch(reportError)
    return true
  })
  const { label } = options.find((option) => option.value === value) ?? options[0]!
  const choose = (option?: PickerOption<Value>) => {
    if (option && option.value !== value) onChoose(option.value).catch(reportError)
  }
  return (
    <SettingRow
      {...row}
      current={label}
      active={isBeside && isExplained}
      hasControls
      trailing={
        <span className={styles.choice}>
          <span className={styles.choiceLabel} dir="auto">
            {label}
          </span>
          <Icon name={isBeside ? 'open' : 'expand'} size={18} mirrored={isBeside} />
        </span>
      }
      pane={
        isBeside ? (
          <OptionList
            options={options}
            value={value}
            zoneId={choicesZone}
            neighbours={{ start: zoneId }}
            onChoose={choose}
          />
        ) : undefined
      }
      onSelect={() => {
        const chosen = isBeside
          ? focusRegistry.focusZone(choicesZone).then(() => {})
          : showOptionPicker(navigator, { title: row.title, options, value }).then(choose)
        chosen.catch(reportError)
      }}
    />
  )
}

export const SettingsHeading = ({ children }: { children: ReactNode }) => <h2 className={styles.heading}>{children}</h2>

/** A line of text between the rows. */
export const SettingsNote = ({ children }: { children: ReactNode }) => <p className={styles.note}>{children}</p>

const texts = defineTexts({
  current: { en: 'Current', fr: 'Actuel', es: 'Actual', ar: 'الحالي' },
})
