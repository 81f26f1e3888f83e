import { buttonTexts } from '../../../core/translations/button_texts.ts'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { settingsSections, type SettingsSection } from '../../locations.ts'
import { sectionIcons, sectionTexts } from './section_texts.ts'
import { railZone, sectionZone } from './settings_rows.tsx'
import styles from './settings_rail.module.css'

/** The list of sections. The focused section's page is shown at once; on an upright phone it has to be opened. */
export function SettingsRail({
  section,
  onFocus,
  onOpen,
}: {
  section: SettingsSection
  onFocus: (section: SettingsSection) => void
  onOpen: () => void
}) {
  const navigator = useNavigator()
  const text = sectionTexts(useLanguage())
  return (
    <FocusZoneRegion
      zoneId={railZone}
      memoryKey={{ scope: 'settings', section: railZone }}
      itemKeys={['back', ...settingsSections]}
      policy="selectedFirst"
      preferredKey={section}
      neighbours={{ end: sectionZone(section) }}
      onFocus={(key) => {
        const focused = settingsSections.find((one) => one === key)
        if (focused) onFocus(focused)
      }}
      autofocus
      className={styles.rail}
    >
      {(zone) => (
        <>
          <RailItem icon="back" node={zone.nodeFor('back')} onSelect={() => navigator.popOrGoHome()} />
          <hr className={styles.line} />
          {settingsSections.map((one) => (
            <RailItem
              key={one}
              icon={sectionIcons[one]}
              label={text[one].label}
              node={zone.nodeFor(one)}
              selected={one === section}
              onSelect={onOpen}
            />
          ))}
        </>
      )}
    </FocusZoneRegion>
  )
}

/** An entry of the rail. Without a label it says "Back". */
export function RailItem({
  icon,
  label,
  node,
  selected,
  onSelect,
}: {
  icon: IconName
  label?: string
  node: FocusNode
  selected?: boolean
  onSelect: () => void
}) {
  const back = buttonTexts.back[useLanguage()]
  return (
    <PressableSurface
      node={node}
      label={label ?? back}
      selected={selected}
      focusScale={1.03}
      tvFocusScale={1.03}
      pressIn
      className={styles.item}
      onSelect={onSelect}
    >
      <Icon name={icon} size={24} mirrored={icon === 'back'} />
      <span className={styles.label}>{label ?? back}</span>
    </PressableSurface>
  )
}
