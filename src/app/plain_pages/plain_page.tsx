import { defineTexts } from '../../core/translations/languages.ts'
import type { SectionId } from '../../ui/backdrop/section_accents.ts'
import { StatusPanel } from '../../ui/controls/status_panel.tsx'
import type { IconName } from '../../ui/icons/glyphs.ts'
import { useLanguage } from '../../ui/language.ts'
import { SecondaryPageFrame } from '../../ui/layout/secondary_page_frame.tsx'

const pages = {
  recordings: { section: 'recordings', icon: 'noRecordings' },
} satisfies Record<string, { section: SectionId; icon: IconName }>

/** Stands where a screen is still to be built. */
export function PlainPage({ name }: { name: keyof typeof pages; /** What the screen will get. */ args?: unknown }) {
  const text = texts(useLanguage())
  const { section, icon } = pages[name]
  return (
    <SecondaryPageFrame section={section} title={text[name]}>
      <StatusPanel icon={icon} title={text.comingSoon} />
    </SecondaryPageFrame>
  )
}

const texts = defineTexts({
  recordings: { en: 'Recordings', fr: 'Enregistrements', es: 'Grabaciones', ar: 'التسجيلات' },
  comingSoon: { en: 'Coming soon', fr: 'Bientôt disponible', es: 'Muy pronto', ar: 'قريبًا' },
})
