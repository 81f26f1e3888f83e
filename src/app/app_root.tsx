import { useLayoutEffect, useState } from 'react'
import { createAppRouter } from './router/app_router.tsx'
import { useContainer } from '../core/state/react.tsx'
import { focusTree } from '../ui/focus/focus_tree.ts'
import { televisionFlag } from './platform_state.ts'
import { NavigatorView } from './router/navigator_view.tsx'

export function AppRoot() {
  const [navigator] = useState(() => createAppRouter())
  const container = useContainer()
  useLayoutEffect(() => {
    focusTree.unhandledKey = ({ key, phase }) => key === 'back' && phase === 'down' && navigator.back()
    return focusTree.start(document.getElementById('root')!, { alwaysHighlight: container.read(televisionFlag) })
  }, [container, navigator])
  return <NavigatorView navigator={navigator} />
}
