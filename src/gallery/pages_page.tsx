import { useEffect, useState } from 'react'
import { FocusSurfaceButton } from '../ui/controls/focus_surface_button.tsx'
import { PrimaryActionButton } from '../ui/controls/primary_action_button.tsx'
import { usePress } from '../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../ui/focus/focus_tree.ts'
import { SkeletonCardList } from '../ui/controls/skeletons.tsx'
import { SecondaryPageFrame } from '../ui/layout/secondary_page_frame.tsx'
import { RowList } from '../ui/lists/row_list.tsx'
import { useNavigator } from '../ui/navigation/page.ts'
import { showAppBottomSheet } from '../ui/popups/popups.tsx'
import styles from './lists_page.module.css'

const episodes = Array.from({ length: 400 }, (_, index) => `Episode ${index + 1}`)

/**
 * Shows how pages and sheets open and close, and where the focus goes then. On each of them, "Play" has the focus
 * first.
 */
export function PagesPage() {
  const navigator = useNavigator()
  return (
    <div style={{ display: 'grid', gridTemplateRows: 'auto 1fr', height: '100%', padding: 32, gap: 24 }}>
      <Actions
        more={{
          Sheet: () => showAppBottomSheet(navigator, () => <Actions more={{}} />),
          'More like this': () => navigator.replace('/pages?similar'),
          'Slow page': () => navigator.open('/slow_page'),
        }}
      />
      <RowList
        zoneId="gallery.pages"
        memoryKey={{ scope: 'gallery', section: 'pages' }}
        rows={episodes}
        rowKey={(episode) => episode}
        rowHeight={72}
      >
        {(episode, _, node) => <Episode node={node}>{episode}</Episode>}
      </RowList>
    </div>
  )
}

/** A page whose content comes after half a second. Until then, OK must not press the page's Back button. */
export function SlowPage() {
  const [isThere, setIsThere] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsThere(true), 500)
    return () => clearTimeout(timer)
  }, [])
  return (
    <SecondaryPageFrame section="series" title="Slow page">
      {isThere ? <Actions more={{}} /> : <SkeletonCardList />}
    </SecondaryPageFrame>
  )
}

function Episode({ node, children }: { node: FocusNode; children: string }) {
  const navigator = useNavigator()
  return (
    <div className={styles.row} {...usePress({ node, onSelect: () => navigator.open('/lists') })}>
      {children}
    </div>
  )
}

function Actions({ more }: { more: Record<string, () => unknown> }) {
  const navigator = useNavigator()
  return (
    <div style={{ display: 'flex', gap: 16, padding: 24 }}>
      <FocusSurfaceButton label="Trailer" onSelect={() => navigator.open('/lists')} />
      <PrimaryActionButton label="Play" autofocus onSelect={() => navigator.open('/lists')} />
      <FocusSurfaceButton label="Cast" onSelect={() => navigator.open('/lists')} />
      {Object.entries(more).map(([label, onSelect]) => (
        <FocusSurfaceButton key={label} label={label} onSelect={onSelect} />
      ))}
    </div>
  )
}
