import { useCallback, useMemo, useState } from 'react'
import { SectionAmbientBackdrop } from '../ui/backdrop/section_ambient_backdrop.tsx'
import { sectionAccents } from '../ui/backdrop/section_accents.ts'
import { FocusSurfaceButton } from '../ui/controls/focus_surface_button.tsx'
import { PosterTile } from '../ui/controls/poster_tile.tsx'
import { SectionHeader } from '../ui/controls/section_header.tsx'
import type { FocusNode } from '../ui/focus/focus_tree.ts'
import { FocusZoneRegion } from '../ui/focus/react.tsx'
import { rowZones } from '../ui/lists/row_zones.ts'
import { TileRail, useRowWindow, WindowedRows } from '../ui/lists/windowed_items.tsx'

interface Category {
  readonly id: number
  readonly tileWidth: number
  readonly films: readonly number[]
}

/** 500 categories of 60 films, some with larger posters, below a header. */
export function RailsPage() {
  const [categories] = useState(() =>
    Array.from({ length: 500 }, (_, id): Category => ({
      id,
      tileWidth: id % 3 === 1 ? 240 : 160,
      films: Array.from({ length: 60 }, (_, film) => id * 60 + film + 1),
    })),
  )
  const keys = useMemo(() => categories.map(({ id }) => String(id)), [categories])
  const rows = useRowWindow()
  const drawCategory = useCallback(
    ({ id, tileWidth, films }: Category, index: number) => {
      const zoneOf = rowZones({
        name: 'gallery.rail',
        rowKeys: keys,
        reveal: (row) => rows.reveal(row),
        neighbours: { above: 'gallery.rails.header' },
      })
      return (
        <>
          <SectionHeader title={`Category ${id + 1}`} />
          <TileRail
            {...zoneOf(index)}
            memoryKey={{ scope: 'gallery', section: 'rail', ownerId: id }}
            items={films}
            itemKey={filmKey}
            tileWidth={tileWidth}
            reuses
          >
            {drawFilm}
          </TileRail>
        </>
      )
    },
    [keys, rows],
  )
  return (
    <>
      <SectionAmbientBackdrop accent={sectionAccents.movies} />
      <div
        style={{ position: 'absolute', inset: 0, overflow: 'hidden auto', paddingBlock: 40, scrollbarWidth: 'none' }}
      >
        <div style={{ padding: '0 48px 300px' }}>
          <FocusZoneRegion
            zoneId="gallery.rails.header"
            memoryKey={{ scope: 'gallery', section: 'rails.header' }}
            itemKeys={['play']}
            neighbours={{ below: 'gallery.rail.0' }}
          >
            {(zone) => <FocusSurfaceButton node={zone.nodeFor('play')} label="Play" onSelect={() => {}} />}
          </FocusZoneRegion>
        </div>
        <WindowedRows window={rows} items={categories} itemKeys={keys} gap={32} reuses>
          {drawCategory}
        </WindowedRows>
      </div>
    </>
  )
}

const filmKey = (film: number) => String(film)
const drawFilm = (film: number, node: FocusNode) => (
  <PosterTile node={node} title={`Film ${film}`} poster={`https://pictures.test/poster/${film}`} onSelect={() => {}} />
)
