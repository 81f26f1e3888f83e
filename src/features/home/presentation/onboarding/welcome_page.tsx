import { isNarrowLayout, type LayoutScreen } from '../../../../core/device/layout.ts'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { PrimaryActionButton } from '../../../../ui/controls/primary_action_button.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { ContentWithActionLayout } from '../../../../ui/layout/content_with_action_layout.tsx'
import { useLayout } from '../../../../ui/theme/screen.ts'
import { BrandWordmark } from './brand_wordmark.tsx'
import styles from './onboarding.module.css'
import { ScreenCorridor } from './screen_corridor.tsx'

export function WelcomePage({ getStarted }: { getStarted: () => void }) {
  const text = texts(useLanguage())
  const narrow = useLayout(isNarrowLayout)
  const upright = useLayout(isUpright)
  return (
    <ContentWithActionLayout action={<PrimaryActionButton label={text.getStarted} autofocus onSelect={getStarted} />}>
      <ScreenCorridor upright={upright} />
      <div className={styles.welcome}>
        <BrandWordmark height={narrow ? 72 : 168} />
        <h1 className={styles.title} aria-label={text.title}>
          {text.title}
        </h1>
        <p className={styles.line}>{text.line}</p>
      </div>
    </ContentWithActionLayout>
  )
}

const isUpright = ({ width, height }: LayoutScreen) => height > width

const texts = defineTexts({
  title: {
    en: 'TV, the way it should feel',
    fr: 'La télé, comme elle devrait être vécue.',
    es: 'La tele, tal como debería sentirse.',
    ar: 'التلفاز كما ينبغي أن يكون',
  },
  line: {
    en: 'Built for the way you actually watch.',
    fr: 'Conçue pour la façon dont tu regardes vraiment.',
    es: 'Pensada para cómo ves la tele de verdad.',
    ar: 'مصمَّم للطريقة التي تشاهد بها فعلاً.',
  },
  getStarted: { en: 'Get started', fr: 'Commencer', es: 'Empezar', ar: 'ابدأ الآن' },
})
