import { motionOf } from '../motion/motion.ts'

/**
 * Brings a text field into the part of the screen that the keyboard leaves free. Lists scroll; where that isn't enough
 * the whole page moves up, until the returned function puts it back. Sheets and dialogs keep clear by themselves.
 */
export function keepInView(field: HTMLElement, inset: number): () => void {
  const page = field.closest<HTMLElement>('[data-place]')
  // Screens that ask for the inset lay themselves out first.
  const frame = requestAnimationFrame(() => {
    revealField(field)
    if (!page || field.closest('[role=dialog]')) return
    const zoom = page.currentCSSZoom
    // The page may still be moving; what it stands in doesn't.
    const lowerEnd = field.getBoundingClientRect().bottom - topOf(page) + topOf(page.parentElement!)
    const covered = (lowerEnd - window.innerHeight) / zoom + gap + inset
    if (covered > 0) move(page, `0 ${-Math.min(covered, inset)}px`)
  })
  return () => {
    cancelAnimationFrame(frame)
    if (page?.style.translate) move(page, '')
  }
}

const gap = 24

const topOf = (element: HTMLElement) => element.getBoundingClientRect().top

/** On phones and tablets a field goes near the top, with its label; a television moves as little as it must. */
export function revealField(field: HTMLElement) {
  const isTelevision = document.documentElement.dataset.layout === 'television'
  field.scrollIntoView({ block: isTelevision ? 'nearest' : 'start' })
}

function move(page: HTMLElement, translate: string) {
  const { reduced, mediumMs, emphasisedCurve } = motionOf()
  const steps = [page.style.translate || 'none', translate || 'none']
  page.style.translate = translate
  if (!reduced) page.animate({ translate: steps }, { duration: mediumMs, easing: emphasisedCurve })
}
