import styles from './running_text.module.css'

const restMs = 1000
const pixelsPerSecond = 60
let resting: ReturnType<typeof setTimeout> | undefined
let running: HTMLElement | null = null

/**
 * For a list's `onFocus`: once the focus has rested on a row for a second, the row's text runs to its end and back,
 * unless it fits. The text composes `text` from running_text.module.css.
 */
export function runTextAtRest() {
  running?.removeAttribute('data-running')
  clearTimeout(resting)
  resting = setTimeout(() => {
    running = document.querySelector<HTMLElement>(`[data-focused] .${styles.text}`)
    if (!running || running.scrollWidth <= running.clientWidth) return
    // Both widths are rounded, so the text runs a pixel further. Otherwise its end could still be cut.
    const way = running.scrollWidth - running.clientWidth + 1
    running.dataset.running = ''
    running.style.setProperty('--way', `${way}px`)
    running.style.setProperty('--time', `${2 + way / pixelsPerSecond}s`)
  }, restMs)
}
