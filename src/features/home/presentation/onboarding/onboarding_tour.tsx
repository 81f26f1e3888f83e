import type { ComponentType } from 'react'
import { isNarrowLayout } from '../../../../core/device/layout.ts'
import { defineTexts, type Language } from '../../../../core/translations/languages.ts'
import { PrimaryActionButton } from '../../../../ui/controls/primary_action_button.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { ContentWithActionLayout } from '../../../../ui/layout/content_with_action_layout.tsx'
import { useLayout } from '../../../../ui/theme/screen.ts'
import styles from './onboarding.module.css'
import { SearchDrawing, SettingsDrawing, ZapByRemoteDrawing, ZapBySwipeDrawing } from './onboarding_drawings.tsx'

export const tourSlideCount = 3
/** The height of the dots above a phone's button, enough for the largest text size. */
const progressHeight = 48

/** Explains how to change channel, and where search and settings are, in words for a remote control or for fingers. */
export function OnboardingTour({
  slide,
  onSlide,
  finish,
}: {
  slide: number
  onSlide: (slide: number) => void
  finish: () => void
}) {
  const language = useLanguage()
  const text = texts(language)
  const narrow = useLayout(isNarrowLayout)
  const isLast = slide === tourSlideCount - 1
  return (
    <ContentWithActionLayout
      action={
        <div className={styles.tourAction}>
          <TourProgressDots current={slide} count={tourSlideCount} />
          <PrimaryActionButton
            label={isLast ? text.enter : text.next}
            autofocus
            onSelect={() => (isLast ? finish() : onSlide(slide + 1))}
          />
        </div>
      }
      onSkip={finish}
      maxActionWidth={narrow ? undefined : 640}
      extraBottom={progressHeight}
    >
      <div className={styles.slides}>
        {slidesIn(language, narrow).map((content, index) => (
          <TourSlide key={index} content={content} isCurrent={index === slide} />
        ))}
      </div>
    </ContentWithActionLayout>
  )
}

interface TourSlideContent {
  readonly Drawing: ComponentType
  readonly title: string
  readonly body: string
  readonly label: string
}

function slidesIn(language: Language, forFingers: boolean): TourSlideContent[] {
  const text = texts(language)
  return [
    {
      Drawing: forFingers ? ZapBySwipeDrawing : ZapByRemoteDrawing,
      title: forFingers ? text.swipeTitle : text.zapTitle,
      body: forFingers ? text.swipeBody : text.zapBody,
      label: text.zapLabel,
    },
    {
      Drawing: SearchDrawing,
      title: text.searchTitle,
      body: forFingers ? text.searchBodyForFingers : text.searchBody,
      label: text.searchLabel,
    },
    {
      Drawing: SettingsDrawing,
      title: text.settingsTitle,
      body: forFingers ? text.settingsBodyForFingers : text.settingsBody,
      label: text.settingsLabel,
    },
  ]
}

/** All slides lie in the same place, so that the button below doesn't move with the length of their texts. */
function TourSlide({
  content: { Drawing, title, body, label },
  isCurrent,
}: {
  content: TourSlideContent
  isCurrent: boolean
}) {
  return (
    <section className={styles.slide} aria-label={label} aria-hidden={!isCurrent} data-current={isCurrent || undefined}>
      <div className={styles.drawing}>
        <Drawing />
      </div>
      <div>
        <h1 className={styles.title} aria-label={title}>
          {title}
        </h1>
        <p className={styles.line}>{body}</p>
      </div>
    </section>
  )
}

function TourProgressDots({ current, count }: { current: number; count: number }) {
  const counter = texts(useLanguage()).counter(current + 1, count)
  return (
    <div className={styles.progress} role="img" aria-label={counter}>
      {Array.from({ length: count }, (_, index) => (
        <span key={index} className={styles.dot} data-current={index === current || undefined} />
      ))}
      <span className={styles.counter}>{counter}</span>
    </div>
  )
}

const texts = defineTexts({
  zapTitle: {
    en: 'Zap channels with up and down',
    fr: 'Zappe les chaînes avec haut et bas',
    es: 'Cambia de canal con arriba y abajo',
    ar: 'تنقّل بين القنوات بالأعلى والأسفل',
  },
  zapBody: {
    en: 'While watching live TV, press up or down to change channel. If the controls are showing, press Back first.',
    fr: "Devant une chaîne en direct, appuie sur haut ou bas pour en changer. Si les commandes sont affichées, appuie d'abord sur Retour.",
    es: 'Mientras ves la TV en directo, pulsa arriba o abajo para cambiar de canal. Si se muestran los controles, pulsa antes Atrás.',
    ar: 'أثناء مشاهدة البث المباشر، اضغط أعلى أو أسفل لتغيير القناة. إذا كانت أزرار التحكم ظاهرة، فاضغط «رجوع» أولاً.',
  },
  zapLabel: {
    en: 'Tour slide: zap channels',
    fr: 'Visite : changer de chaîne',
    es: 'Recorrido: cambiar de canal',
    ar: 'جولة: تغيير القنوات',
  },
  swipeTitle: {
    en: 'Change channel with a swipe',
    fr: "Change de chaîne d'un balayage",
    es: 'Cambia de canal deslizando',
    ar: 'غيّر القناة بتمريرة',
  },
  swipeBody: {
    en: 'In the player, swipe or use the channel buttons to change channel.',
    fr: "Dans le lecteur, balaie l'écran ou utilise les boutons de chaîne.",
    es: 'En el reproductor, desliza o usa los botones de canal.',
    ar: 'في المشغّل، مرّر إصبعك أو استخدم أزرار القنوات لتغيير القناة.',
  },
  searchTitle: {
    en: 'Search anything, fast',
    fr: 'Trouve tout, très vite',
    es: 'Busca lo que sea, rápido',
    ar: 'ابحث عن أي شيء بسرعة',
  },
  searchBody: {
    en: 'Use the search button at the top of Home to search channels, movies and series in one place.',
    fr: "Le bouton de recherche, en haut de l'accueil, trouve les chaînes, les films et les séries au même endroit.",
    es: 'Usa el botón de búsqueda de la parte superior de Inicio para buscar canales, películas y series en un solo lugar.',
    ar: 'استخدم زر البحث أعلى الشاشة الرئيسية للبحث عن القنوات والأفلام والمسلسلات في مكان واحد.',
  },
  searchBodyForFingers: {
    en: 'Tap the magnifier to search channels, movies and series.',
    fr: 'Touche la loupe pour chercher des chaînes, des films et des séries.',
    es: 'Toca la lupa para buscar canales, películas y series.',
    ar: 'المس العدسة المكبّرة للبحث عن القنوات والأفلام والمسلسلات.',
  },
  searchLabel: {
    en: 'Tour slide: search',
    fr: 'Visite : recherche',
    es: 'Recorrido: búsqueda',
    ar: 'جولة: البحث',
  },
  settingsTitle: {
    en: 'Find your settings',
    fr: 'Retrouve tes réglages',
    es: 'Encuentra tus ajustes',
    ar: 'اعثر على إعداداتك',
  },
  settingsBody: {
    en: 'Tweak playback, theme, parental controls, and more from Settings in the side menu on Home.',
    fr: "Lecture, thème, contrôle parental et plus encore : tout est dans Réglages, dans le menu latéral de l'accueil.",
    es: 'Ajusta la reproducción, el tema, el control parental y más en Ajustes, en el menú lateral de Inicio.',
    ar: 'اضبط التشغيل والمظهر والرقابة الأبوية وغيرها من «الإعدادات» في القائمة الجانبية للشاشة الرئيسية.',
  },
  settingsBodyForFingers: {
    en: 'Tweak playback, theme, parental controls, and more: tap More, then Settings.',
    fr: 'Lecture, thème, contrôle parental et plus encore : touche Plus, puis Réglages.',
    es: 'Ajusta la reproducción, el tema, el control parental y más: toca Más y luego Ajustes.',
    ar: 'اضبط التشغيل والمظهر والرقابة الأبوية وغيرها: المس «المزيد» ثم «الإعدادات».',
  },
  settingsLabel: {
    en: 'Tour slide: settings',
    fr: 'Visite : réglages',
    es: 'Recorrido: ajustes',
    ar: 'جولة: الإعدادات',
  },
  next: { en: 'Next', fr: 'Suivant', es: 'Siguiente', ar: 'التالي' },
  enter: {
    en: 'Enter the app',
    fr: "Entrer dans l'application",
    es: 'Entrar en la aplicación',
    ar: 'ادخل إلى التطبيق',
  },
  counter: {
    en: (current: number, count: number) => `${current} of ${count}`,
    fr: (current, count) => `${current} sur ${count}`,
    es: (current, count) => `${current} de ${count}`,
    ar: (current, count) => `${current} من ${count}`,
  },
})
