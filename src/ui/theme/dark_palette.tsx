import type { CSSProperties, ReactNode } from 'react'
import { accentColorSetting, themeModeSetting } from '../../core/settings/app_settings.ts'
import { useWatch } from '../../core/state/react.tsx'
import styles from './dark_palette.module.css'
import { paletteProperties } from './theme.ts'

/** Keeps its content dark in the light theme too, for controls that lie over a picture. */
export function DarkPalette({ children }: { children: ReactNode }) {
  const accent = useWatch(accentColorSetting)
  const isLight = useWatch(themeModeSetting) === 'light'
  const palette = isLight ? (paletteProperties('dark', accent) as CSSProperties) : undefined
  return (
    <div className={styles.scope} data-palette="dark" style={palette}>
      {children}
    </div>
  )
}
