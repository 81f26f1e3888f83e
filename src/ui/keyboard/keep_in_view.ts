import { motionOf } from '../motion/motion.ts'

/**
 * Brings a text field into the part of the screen that the keyboard leaves free. Lists scroll; where that isn't enough,
 * the whole page moves up until the returned function is called. Sheets and dialogs make room by themselves.
 */
export function keepInView(field: HTMLElement, inset: number): () => void {
  const page = field.closest<HTMLElement>('[data-place]')
  // Waits a frame: screens that use `keyboardInset` lay themselves out first.
  const frame = requestAnimationFrame(() => {
    revealField(field)
    if (!page || field.closest('[role=dialog]')) return
    const zoom = page.currentCSSZoom
    // Measures against the page's parent, since the page itself may still be moving.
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

/**
 * Scrolls a text field into view. On phones and tablets it goes near the top, with its label; a television scrolls as
 * little as it must.
 */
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
