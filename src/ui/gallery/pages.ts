import type { ComponentType } from 'react'
import { IconsPage } from './icons_page.tsx'
import { ListsPage } from './lists_page.tsx'

/** One page for each family of controls. */
export const galleryPages: Record<string, ComponentType> = {
  icons: IconsPage,
  lists: ListsPage,
}
