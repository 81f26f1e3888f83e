import type { ComponentType } from 'react'
import { BackdropsPage } from './backdrops_page.tsx'
import { ControlsPage } from './controls_page.tsx'
import { FeaturedPage } from './featured_page.tsx'
import { FieldsPage } from './fields_page.tsx'
import { FormsPage } from './forms_page.tsx'
import { SampleGuidePage } from './sample_guide_page.tsx'
import { HomeArtPage } from './home_art_page.tsx'
import { IconsPage } from './icons_page.tsx'
import { ListsPage } from './lists_page.tsx'
import { OnboardingPage } from './onboarding_page.tsx'
import { PagesPage, SlowPage } from './pages_page.tsx'
import { PopupsPage } from './popups_page.tsx'
import { PostersPage } from './posters_page.tsx'
import { RailsPage } from './rails_page.tsx'
import { StatesPage } from './states_page.tsx'

/** One page for each family of controls. */
export const galleryPages: Record<string, ComponentType> = {
  backdrops: BackdropsPage,
  controls: ControlsPage,
  posters: PostersPage,
  rails: RailsPage,
  states: StatesPage,
  fields: FieldsPage,
  forms: FormsPage,
  featured: FeaturedPage,
  guide: SampleGuidePage,
  home_art: HomeArtPage,
  icons: IconsPage,
  lists: ListsPage,
  onboarding: OnboardingPage,
  pages: PagesPage,
  popups: PopupsPage,
  slow_page: SlowPage,
}
