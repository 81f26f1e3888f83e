import { isNarrowPortrait } from '../../../../core/device/layout.ts'
import { useContainer } from '../../../../core/state/react.tsx'
import { ActionButtonFace } from '../../../../ui/controls/action_button_face.tsx'
import { PressableSurface } from '../../../../ui/controls/pressable_surface.tsx'
import { FocusZoneRegion } from '../../../../ui/focus/react.tsx'
import { ShortcutPager } from '../../../../ui/home_art/shortcut_pager.tsx'
import { ShortcutTile } from '../../../../ui/home_art/shortcut_tile.tsx'
import { PaintedIcon } from '../../../../ui/icons/painted_icon.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { useLayoutMetrics } from '../../../../ui/layout/layout_metrics.tsx'
import { useLayout } from '../../../../ui/theme/screen.ts'
import { focusedHomeItem, homeLabels, homeShortcuts, phoneShortcuts, type HomeItem } from './home_items.ts'
import { overNotice } from './home_notice.tsx'
import styles from './home_screen.module.css'

interface ShortcutsProps {
  first: HomeItem
  onSelect: (item: HomeItem) => void
}

/** The sections that have no tile, in a rail beside the tiles. */
export function HomeRail({ first, onSelect }: ShortcutsProps) {
  const c = useContainer()
  const labels = homeLabels(useLanguage())
  const { railWidth, railEntryGap, actionGlyphSize } = useLayoutMetrics()
  return (
    <FocusZoneRegion
      zoneId="home.rail"
      memoryKey={{ scope: 'home', section: 'rail' }}
      itemKeys={homeShortcuts}
      autofocus={homeShortcuts.some((item) => item === first)}
      preferredKey={first}
      neighbours={{ start: 'home.tiles', above: 'home.topbar', resolve: overNotice('above') }}
      onFocus={(key) => c.set(focusedHomeItem, key as HomeItem)}
      className={styles.rail}
      style={{ inlineSize: railWidth, gap: railEntryGap }}
    >
      {(zone) =>
        homeShortcuts.map((item) => (
          <PressableSurface
            highlight="own"
            key={item}
            node={zone.nodeFor(item)}
            label={labels[item]}
            onSelect={() => onSelect(item)}
            radius={6}
          >
            <ActionButtonFace
              label={labels[item]}
              leading={<PaintedIcon name={item} size={actionGlyphSize} />}
              stretched
              className={styles.railEntry}
            />
          </PressableSurface>
        ))
      }
    </FocusZoneRegion>
  )
}

/** The sections that have no tile, below the tiles of a phone. */
export function PhoneShortcuts({ first, onSelect }: ShortcutsProps) {
  const c = useContainer()
  const labels = homeLabels(useLanguage())
  const upright = useLayout(isNarrowPortrait)
  return (
    <FocusZoneRegion
      zoneId="home.shortcuts"
      memoryKey={{ scope: 'home', section: 'shortcuts' }}
      itemKeys={phoneShortcuts}
      autofocus={phoneShortcuts.some((item) => item === first)}
      preferredKey={first}
      axis="horizontal"
      neighbours={{ above: 'home.tiles' }}
      onFocus={(key) => c.set(focusedHomeItem, key as HomeItem)}
    >
      {(zone) => (
        <ShortcutPager most={upright ? 4 : phoneShortcuts.length} labels={phoneShortcuts.map((item) => labels[item])}>
          {phoneShortcuts.map((item) => (
            <ShortcutTile
              key={item}
              icon={item}
              label={labels[item]}
              node={zone.nodeFor(item)}
              onSelect={() => onSelect(item)}
            />
          ))}
        </ShortcutPager>
      )}
    </FocusZoneRegion>
  )
}
