import { useRef } from 'react'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { togglePlayPause } from './player_keys.ts'
import type { PlayerPage } from './player_page.ts'

/** Lets OK and Space act on a picture when they are released, since holding them opens the menu. */
export function usePicturePress(page: PlayerPage, node: FocusNode) {
  const isSpace = useRef(false)
  usePress({
    node,
    onSelect: () => (isSpace.current ? togglePlayPause(page) : page.confirm()),
    onKey({ key, raw }) {
      if (key === 'ok') isSpace.current = raw === ' '
      return false
    },
  })
}
