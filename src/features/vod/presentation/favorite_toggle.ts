import { useState } from 'react'
import { useContainer } from '../../../core/state/react.tsx'
import type { TitleDetails } from '../../../database/title_dao.ts'
import { appDatabase } from '../../../platform/services.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import type { BrowseSection } from '../application/browse_section.ts'

/** A title's favourite mark, and a function to change it. A change shows at once, and is undone if storing it fails. */
export function useFavoriteToggle(section: BrowseSection, { id, isFavorite: stored }: TitleDetails) {
  const c = useContainer()
  const [shown, show] = useState({ stored, isFavorite: stored })
  if (shown.stored !== stored) show({ stored, isFavorite: stored })
  const toggle = async () => {
    const isFavorite = !shown.isFavorite
    show({ stored, isFavorite })
    try {
      await c.read(appDatabase)[section].setFavorite(id, isFavorite)
    } catch (error) {
      show({ stored, isFavorite: stored })
      tellFailure(c, error)
    }
  }
  return [shown.isFavorite, () => void toggle().catch(reportError)] as const
}
