import { useLayoutEffect, useState, type ReactNode } from 'react'
import { isNarrowLayout, isNarrowPortrait } from '../../../core/device/layout.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { SectionAmbientBackdrop } from '../../../ui/backdrop/section_ambient_backdrop.tsx'
import { sectionAccents, type SectionAccent } from '../../../ui/backdrop/section_accents.ts'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { ShellHeaderContext } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useBackHandler } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import type { SettingsSection } from '../../locations.ts'
import { AboutPage } from './about_page.tsx'
import { AppearancePage } from './appearance_page.tsx'
import { DiagnosticsPage } from './diagnostics/diagnostics_page.tsx'
import { GuideSettingsPage } from './guide_settings_page.tsx'
import { LanguagePage } from './language_page.tsx'
import { ParentalPage } from './parental_page.tsx'
import { PlaybackPage } from './playback_page.tsx'
import { PlaylistsPage } from './playlists_page.tsx'
import { sectionTexts } from './section_texts.ts'
import { appearanceLayout, settingsLayout, swatchColumns } from './settings_layout.ts'
import { RailItem, SettingsRail } from './settings_rail.tsx'
import { explainedRow, HelpCard, PaneContext } from './settings_rows.tsx'
import styles from './settings_screen.module.css'

const accents: Record<SettingsSection, SectionAccent> = {
  appearance: { colour: 'var(--accent)', x: 0.92, y: 0.4 },
  language: { colour: '#3fb8af', x: 0.92, y: 0.45 },
  playlists: sectionAccents.playlists,
  playback: sectionAccents.settings,
  epg: sectionAccents.settings,
  parental: sectionAccents.settings,
  diagnostics: sectionAccents.settings,
  about: sectionAccents.settings,
}

/** Shows the sections, the page of one of them, and where there is room an explanation of the row in focus. */
export function SettingsScreen({
  args,
}: {
  /** The section that is opened at once, if any. */
  args: SettingsSection | null
}) {
  const c = useContainer()
  const [section, setSection] = useState<SettingsSection>(args ?? 'appearance')
  const [isOpen, setOpen] = useState(args !== null)
  const isUpright = useLayout(isNarrowPortrait)
  const isNarrow = useLayout(isNarrowLayout)
  useLayoutEffect(() => c.set(explainedRow, null), [c, section])
  useBackHandler(() => {
    if (!isUpright || !isOpen) return false
    setOpen(false)
    return true
  })
  const rail = <SettingsRail section={section} onFocus={setSection} onOpen={() => setOpen(true)} />
  return (
    <div className={styles.screen}>
      <SectionAmbientBackdrop accent={accents[section]} />
      {isUpright ? (
        isOpen ? (
          <UprightPage section={section} onBack={() => setOpen(false)} />
        ) : (
          rail
        )
      ) : isNarrow ? (
        <div className={styles.phone}>
          {rail}
          <div className={styles.scroller}>
            <SectionHeader section={section} />
            <SectionPage key={section} section={section} width={300} />
          </div>
        </div>
      ) : (
        <WidePage section={section} rail={rail} />
      )}
    </div>
  )
}

/** On an upright phone the page takes the place of the list, with a way back above it. */
function UprightPage({ section, onBack }: { section: SettingsSection; onBack: () => void }) {
  const width = useLayout((screen) => screen.width)
  const [backNode] = useState(() => new FocusNode('settings.back'))
  const [toBack] = useState(() => () => backNode.requestFocus())
  return (
    <div className={styles.upright}>
      <RailItem icon="back" node={backNode} onSelect={onBack} />
      <ShellHeaderContext value={toBack}>
        <SectionHeader section={section} />
        <SectionPage section={section} width={width - 40} />
      </ShellHeaderContext>
    </div>
  )
}

function WidePage({ section, rail }: { section: SettingsSection; rail: ReactNode }) {
  const [pane, setPane] = useState<HTMLElement | null>(null)
  const isExplaining = useWatch(explainedRow, (key) => key !== null)
  const screen = useLayout((one) => one)
  const ofScreen = settingsLayout(screen, shownTextScale())
  const { moveOn } = texts(useLanguage())
  const layout = section === 'appearance' ? appearanceLayout(ofScreen) : ofScreen
  return (
    <div className={styles.wide} style={{ paddingBlock: `${layout.top}px ${layout.bottom}px` }}>
      <div style={{ inlineSize: layout.railWidth, marginInlineEnd: layout.railGap + layout.side }}>{rail}</div>
      <div className={styles.column}>
        <SectionHeader section={section} />
        <div className={styles.beside} style={{ gap: layout.panelGap }}>
          <div className={styles.scroller} style={{ inlineSize: layout.columnWidth }}>
            <PaneContext value={layout.panelWidth > 0 ? pane : null}>
              <SectionPage key={section} section={section} width={layout.columnWidth} />
            </PaneContext>
          </div>
          <aside className={styles.pane} style={{ inlineSize: layout.panelWidth }} hidden={layout.panelWidth === 0}>
            {!isExplaining && <HelpCard body={moveOn} />}
            <div ref={setPane} />
          </aside>
        </div>
      </div>
    </div>
  )
}

function SectionHeader({ section }: { section: SettingsSection }) {
  const { label, caption, subtitle } = sectionTexts(useLanguage())[section]
  return (
    <header className={styles.header}>
      <h1 className={styles.title}>{label}</h1>
      <div className={styles.caption}>{caption}</div>
      <p className={styles.subtitle}>{subtitle}</p>
    </header>
  )
}

function SectionPage({ section, width }: { section: SettingsSection; /** Width of the rows. */ width: number }) {
  switch (section) {
    case 'appearance':
      return <AppearancePage swatchColumns={swatchColumns(width)} />
    case 'language':
      return <LanguagePage />
    case 'playlists':
      return <PlaylistsPage />
    case 'playback':
      return <PlaybackPage />
    case 'epg':
      return <GuideSettingsPage />
    case 'parental':
      return <ParentalPage />
    case 'diagnostics':
      return <DiagnosticsPage />
    case 'about':
      return <AboutPage />
  }
}

const texts = defineTexts({
  moveOn: {
    en: 'Move onto a setting to see what it changes.',
    fr: 'Va sur un réglage pour voir ce qu’il change.',
    es: 'Ve a un ajuste para ver qué cambia.',
    ar: 'انتقل إلى إعداد لترى ما الذي يغيّره.',
  },
})
