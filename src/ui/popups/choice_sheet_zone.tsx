import type { ReactNode } from 'react'
import type { FocusNeighbours, FocusZone, FocusZoneConfig } from '../focus/focus_zone.ts'
import { FocusZoneRegion } from '../focus/react.tsx'

/** The focus zone around the choices of a sheet. The focus begins at the present choice, else at the first. */
export function ChoiceSheetZone({
  zoneId = 'sheet.choices',
  ...zone
}: {
  zoneId?: string
  itemKeys: readonly string[]
  preferredKey?: string
  axis?: 'vertical' | 'horizontal'
  columns?: number
  neighbours?: FocusNeighbours
  reveal?: FocusZoneConfig['reveal']
  className?: string
  children: (zone: FocusZone) => ReactNode
}) {
  return (
    <FocusZoneRegion {...zone} zoneId={zoneId} memoryKey={{ scope: 'sheet', section: zoneId }} policy="selectedFirst" />
  )
}
