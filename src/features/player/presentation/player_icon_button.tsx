import type { CSSProperties } from 'react'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import styles from './player_icon_button.module.css'

/** A round button of the player's controls. Its name shows while it has the focus, and always on an upright phone. */
export function PlayerIconButton({
  icon,
  label,
  onSelect,
  node,
  primary = false,
  mirrored,
}: {
  icon: IconName
  label: string
  onSelect: () => Promise<unknown> | void
  node?: FocusNode
  /** True for the largest button in its row. */
  primary?: boolean
  mirrored?: boolean
}) {
  return (
    <span title={label}>
      <PressableSurface
        node={node}
        label={label}
        radius="var(--pill-radius)"
        className={styles.button}
        style={{ '--size': primary ? '64px' : '48px' } as CSSProperties}
        onSelect={() => {
          Promise.resolve(onSelect()).catch(reportError)
        }}
      >
        <Icon name={icon} size={primary ? 32 : 26} mirrored={mirrored} />
      </PressableSurface>
    </span>
  )
}
