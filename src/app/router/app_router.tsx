import { ChannelsPage } from '../../features/live/presentation/channels_page.tsx'
import { Navigator } from './navigator.ts'

export function createAppRouter(): Navigator {
  const navigator = new Navigator({
    routes: [{ path: '/*', build: () => <ChannelsPage />, transition: 'gate' }],
    buildShell: () => null,
    notFound: () => null,
  })
  navigator.go(location.pathname + location.search)
  return navigator
}
