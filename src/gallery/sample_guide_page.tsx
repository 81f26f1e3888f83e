import { useState } from 'react'
import { PressableSurface } from '../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../ui/focus/focus_tree.ts'
import { PlacedTiles } from '../ui/lists/placed_tiles.tsx'
import { ZoneRowList } from '../ui/lists/row_list.tsx'
import styles from './sample_guide_page.module.css'

interface Programme {
  readonly title: string
  /** When the programme starts. This and `end` are counted in minutes from the start of the guide. */
  readonly start: number
  readonly end: number
}

const minutes = 6 * 60
const pixelsPerMinute = 4
const lengths = [30, 45, 90, 15, 60, 120, 5, 25]

/** A programme guide in small: 2,000 channels, each a row with a zone of its own. Every 30th one has a gap. */
export function SampleGuidePage() {
  const [channels] = useState(() =>
    Array.from({ length: 2000 }, (_, id) => ({ id: String(id), programmes: programmesOf(id) })),
  )
  return (
    <ZoneRowList
      name="gallery.guide"
      rows={channels}
      rowKey={({ id }) => id}
      rowHeight={104}
      rowWidth={minutes * pixelsPerMinute}
      paddingBlock={24}
      style={{ height: '100%' }}
    >
      {({ id, programmes }, _, zone) => (
        <PlacedTiles
          {...zone}
          memoryKey={{ scope: 'gallery', section: 'guide', subKey: id }}
          items={programmes}
          itemKey={keyOf}
          placeOf={placeOf}
        >
          {drawProgramme}
        </PlacedTiles>
      )}
    </ZoneRowList>
  )
}

function programmesOf(channel: number): Programme[] {
  const programmes: Programme[] = []
  for (let start = 0; start < minutes;) {
    const end = Math.min(minutes, start + lengths[(channel * 3 + programmes.length) % lengths.length]!)
    programmes.push({ title: `Programme ${channel + 1}.${programmes.length + 1}`, start, end })
    start = end
  }
  return channel % 30 === 10 ? programmes.filter(({ start, end }) => start > 75 || end <= 75) : programmes
}

const keyOf = ({ start }: Programme) => `t${start}`
const placeOf = ({ start, end }: Programme) => ({ start: start * pixelsPerMinute, end: end * pixelsPerMinute })
const clock = (time: number) => `${Math.floor(time / 60)}:${String(time % 60).padStart(2, '0')}`
const drawProgramme = ({ title, start }: Programme, node: FocusNode) => (
  <PressableSurface node={node} label={title} radius={12} onSelect={() => {}} className={styles.tile}>
    <div className={styles.title}>{title}</div>
    <div className={styles.time}>{clock(start)}</div>
  </PressableSurface>
)
