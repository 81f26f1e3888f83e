import { useState, type ReactNode } from 'react'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'

/** Stands where a column has no rows: the one button that helps is reached and left like them. */
export function PanelZone({
  children,
  ...zone
}: Pick<FocusZoneConfig, 'zoneId' | 'neighbours' | 'status' | 'autofocus'> & {
  /** Draws the panel; its button has this node. */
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
