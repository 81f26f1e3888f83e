import type { ComponentProps } from 'react'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { SectionHeader } from '../../../ui/controls/section_header.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import type { FocusZone } from '../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { TileRail, useTileWindow } from '../../../ui/lists/windowed_items.tsx'

type PosterRailProps<T> = Omit<ComponentProps<typeof TileRail<T>>, 'window'> &
  Pick<ComponentProps<typeof SectionHeader>, 'title' | 'subtitle' | 'count'> & {
    /**
     * Called by the button "See all ›", which is shown only with this. Up reaches it from the tiles below, Down from
     * those above.
     */
    onSeeAll?: () => void
  }

/** Titles side by side under a heading. */
export function PosterRail<T>({ title, subtitle, count, onSeeAll, neighbours, ...rail }: PosterRailProps<T>) {
  const text = texts(useLanguage())
  const tiles = useTileWindow()
  const seeAll = seeAllZoneId(rail.zoneId)
  const isAtButton = (zone: FocusZone) =>
    zone.currentKey !== null && tiles.roomAfter(zone.indexOfKey(zone.currentKey)) < buttonRoom
  return (
    <>
      <SectionHeader
        title={title}
        subtitle={subtitle}
        count={count}
        trailing={
          onSeeAll && (
            <FocusZoneRegion
              zoneId={seeAll}
              memoryKey={{ ...rail.memoryKey, section: seeAllZoneId(rail.memoryKey.section) }}
              itemKeys={seeAllKeys}
              neighbours={{ ...neighbours, below: rail.zoneId }}
              ensureZone={rail.ensureZone}
              reveal={rail.reveal}
            >
              {(zone) => (
                <FocusSurfaceButton
                  node={zone.nodeFor('seeAll')}
                  tone="clear"
                  label={text.seeAll}
                  onSelect={onSeeAll}
                />
              )}
            </FocusZoneRegion>
          )
        }
      />
      <TileRail
        {...rail}
        window={tiles}
        neighbours={{
          ...neighbours,
          resolve(direction, zone) {
            if ((direction !== 'above' && direction !== 'below') || !isAtButton(zone)) return undefined
            if (direction === 'above') return onSeeAll && seeAll
            const next = neighbours?.below && seeAllZoneId(neighbours.below)
            return next && focusRegistry.lookup(next) ? next : undefined
          },
        }}
      />
    </>
  )
}

const seeAllZoneId = (id: string) => `${id}.seeAll`
const seeAllKeys = ['seeAll']
/** The distance from the start of the "See all" button to the end of the screen. */
const buttonRoom = 200

const texts = defineTexts({
  seeAll: { en: 'See all ›', fr: 'Tout voir ›', es: 'Ver todo ›', ar: 'عرض الكل ›' },
})
