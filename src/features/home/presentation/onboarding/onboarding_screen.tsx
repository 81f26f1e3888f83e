import { useEffect, useRef, useState, type CSSProperties, type PointerEvent } from 'react'
import { useBackHandler, usePage } from '../../../../ui/navigation/page.ts'
import { useContainer } from '../../../../core/state/react.tsx'
import { isRightToLeft } from '../../../../ui/focus/focus_zone.ts'
import { FocusScope } from '../../../../ui/focus/react.tsx'
import { motionOf } from '../../../../ui/motion/motion.ts'
import { endOnboardingForWeb } from '../../../portal/application/playlists_on_web.ts'
import { finishOnboarding } from '../../application/onboarding.ts'
import styles from './onboarding.module.css'
import { OnboardingTour, tourSlideCount } from './onboarding_tour.tsx'
import { PrivacyNotePage } from './privacy_note_page.tsx'
import { WelcomePage } from './welcome_page.tsx'

/** What a new user sees first: a welcome, a note on privacy and a short tour. */
export function OnboardingScreen() {
  const c = useContainer()
  const { isCurrent } = usePage()
  const [{ page, left }, setPlace] = useState<{ page: number; left: number | null }>({ page: 0, left: null })
  const [slide, setSlide] = useState(0)
  const goTo = (next: number) => setPlace({ page: next, left: page })
  useEffect(() => {
    // Removes the page that was left once it has moved out of view.
    const timer = setTimeout(() => setPlace((now) => ({ ...now, left: null })), motionOf().mediumMs + 50)
    return () => clearTimeout(timer)
  }, [page])
  const finish = () => {
    finishOnboarding(c)
    endOnboardingForWeb(c).catch(reportError)
  }
  const pages = [
    <WelcomePage key="welcome" getStarted={() => goTo(1)} />,
    <PrivacyNotePage key="privacy" onContinue={() => goTo(2)} />,
    <OnboardingTour key="tour" slide={slide} onSlide={setSlide} finish={finish} />,
  ]
  const isTour = page === pages.length - 1
  const goForwards = () => {
    if (!isTour) goTo(page + 1)
    else if (slide < tourSlideCount - 1) setSlide(slide + 1)
  }
  const goBack = () => {
    if (isTour && slide > 0) setSlide(slide - 1)
    else if (page > 0) goTo(page - 1)
  }
  useBackHandler(() => {
    goBack()
    // True also on the welcome page, where Back would otherwise leave the program.
    return true
  })
  return (
    <div className={styles.pages} {...useSwipe({ goForwards, goBack })}>
      {pages.map((content, index) =>
        index === page || index === left ? (
          <div
            key={index}
            className={styles.page}
            style={
              { '--place': Math.sign(index - page), '--from': Math.sign(index - (left ?? index)) } as CSSProperties
            }
            inert={index !== page}
          >
            <FocusScope label={`onboarding.${index}`} active={isCurrent && index === page} className={styles.scope}>
              {content}
            </FocusScope>
          </div>
        ) : null,
      )}
    </div>
  )
}

const swipeDistance = 60

function useSwipe({ goForwards, goBack }: { goForwards: () => void; goBack: () => void }) {
  const start = useRef<number | null>(null)
  return {
    onPointerDown(event: PointerEvent) {
      start.current = event.pointerType === 'mouse' ? null : event.clientX
    },
    // When a finger scrolls the page up or down, the browser sends `pointercancel` instead of `pointerup`.
    onPointerUp(event: PointerEvent) {
      if (start.current === null) return
      const forwards = (start.current - event.clientX) * (isRightToLeft() ? -1 : 1)
      start.current = null
      if (forwards > swipeDistance) goForwards()
      else if (forwards < -swipeDistance) goBack()
    },
    onPointerCancel() {
      start.current = null
    },
  }
}
