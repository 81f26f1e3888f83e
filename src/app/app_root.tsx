import { useLayoutEffect, useState } from 'react'
import { accentColorSetting, themeModeSetting } from '../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../core/state/react.tsx'
import { focusTree } from '../ui/focus/focus_tree.ts'
import { appLanguage } from '../ui/language.ts'
import { layoutScreen } from '../ui/theme/screen.ts'
import { applyTheme, televisionCanvasScale } from '../ui/theme/theme.ts'
import { televisionFlag } from './platform_state.ts'
import { createAppRouter } from './router/app_router.tsx'
import { NavigatorView } from './router/navigator_view.tsx'

export function AppRoot() {
  const [navigator] = useState(() => createAppRouter())
  const container = useContainer()
  useTheme()
  const language = useWatch(appLanguage)
  useLayoutEffect(() => {
    document.documentElement.lang = language
    document.documentElement.dir = language === 'ar' ? 'rtl' : 'ltr'
  }, [language])
  useLayoutEffect(() => {
    focusTree.unhandledKey = ({ key, phase }) => key === 'back' && phase === 'down' && navigator.back()
    return focusTree.start(document.getElementById('root')!, { alwaysHighlight: container.read(televisionFlag) })
  }, [container, navigator])
  return <NavigatorView navigator={navigator} />
}

function useTheme() {
  const mode = useWatch(themeModeSetting)
  const accent = useWatch(accentColorSetting)
  const screen = useWatch(layoutScreen)
  useLayoutEffect(() => {
    // The browser's font size is the user's wish for larger text.
    const textScale = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16
    applyTheme(document.documentElement, { mode, accent, screen, textScale, isLowTier: false })
    const scale = televisionCanvasScale(screen)
    const { style } = document.getElementById('root')!
    style.zoom = String(scale)
    style.height = `${screen.height / scale}px`
  }, [mode, accent, screen])
}
