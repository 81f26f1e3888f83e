import { useState, type ReactNode } from 'react'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'

/** Replaces the rows of an empty column by a panel with one button, which arrows reach and leave like a row. */
export function PanelZone({
  children,
  ...zone
}: Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'status' | 'autofocus'> & {
  /** Draws the panel, whose button gets this focus node. */
  children: (node: FocusNode) => ReactNode
}) {
  const [node] = useState(() => new FocusNode(`${zone.zoneId}:action`))
  return (
    <FocusZoneRegion
      {...zone}
      memoryKey={{ scope: 'liveTv', section: `${zone.zoneId}:action` }}
      itemKeys={noKeys}
      fallbackNode={() => node}
      style={{ blockSize: '100%' }}
    >
      {() => children(node)}
    </FocusZoneRegion>
  )
}

const noKeys: readonly string[] = []
