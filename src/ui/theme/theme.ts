import { isTvLayout, type LayoutScreen } from '../../core/device/layout.ts'
import type { ThemeMode } from '../../core/settings/app_settings.ts'
import { motionOf } from '../motion/motion.ts'
import { buildTypeScale, fontFamily } from '../type/type_scale.ts'
import { paletteForMode } from './palette.ts'

export interface Theme {
  readonly mode: ThemeMode
  /** The accent colour as ARGB. */
  readonly accent: number
  readonly screen: LayoutScreen
  /** How much larger the user's system shows text. */
  readonly textScale: number
  /** True on slow devices: drops costly effects. */
  readonly isLowTier: boolean
  /** Shows nothing but colour behind the pages; by default on slow devices. */
  readonly hasPlainBackdrop?: boolean
}

const largestTextScale = 1.4

/**
 * Writes the theme as custom properties: `var(--text-primary)`, `var(--accent)`, and for each text style a class of its
 * name (`typeTitle`, see page.css). Screens never hold a colour of their own.
 */
export function applyTheme(
  target: HTMLElement,
  { mode, accent, screen, textScale, isLowTier, hasPlainBackdrop = isLowTier }: Theme,
) {
  const television = isTvLayout(screen)
  const { style, dataset } = target
  for (const [name, colour] of Object.entries(paletteProperties(mode, accent))) style.setProperty(name, colour)
  const scale = Math.min(textScale, largestTextScale)
  style.setProperty('--text-scale', String(scale))
  for (const [name, text] of Object.entries(buildTypeScale({ mode, television }))) {
    const size = text.fontSize * scale
    const line = text.lineHeight * scale
    style.setProperty(cssName(name), `${text.fontWeight} ${size}px / ${line}px ${fontFamily}`)
    style.setProperty(`${cssName(name)}-spacing`, `${text.letterSpacing * scale}px`)
    style.setProperty(`${cssName(name)}-cut`, text.isDisplay ? "'opsz' 32" : 'normal')
    style.setProperty(`${cssName(name)}-numbers`, text.isTabular ? 'tabular-nums' : 'normal')
  }
  const motion = motionOf()
  style.setProperty('--spring', motion.springCurve)
  style.setProperty('--emphasised', motion.emphasisedCurve)
  style.setProperty('--standard', motion.standardCurve)
  style.setProperty('--short', `${motion.shortMs}ms`)
  style.setProperty('--medium', `${motion.mediumMs}ms`)
  style.setProperty('color-scheme', mode === 'light' ? 'light' : 'dark')
  dataset.theme = mode
  dataset.layout = television ? 'television' : Math.min(screen.width, screen.height) < 600 ? 'phone' : 'tablet'
  setFlag(dataset, 'lowTier', isLowTier)
  setFlag(dataset, 'plainBackdrop', hasPlainBackdrop)
  setFlag(dataset, 'reducedMotion', motion.reduced)
}

/** The palette as custom properties, for a part of the page that has its own. */
export const paletteProperties = (mode: ThemeMode, accent: number): Record<string, string> =>
  Object.fromEntries(Object.entries(paletteForMode(mode, accent)).map(([name, colour]) => [cssName(name), colour]))

/**
 * The factor by which the user has enlarged all text. Needed for heights that must be known before anything is drawn.
 */
export const shownTextScale = () => Number(document.documentElement.style.getPropertyValue('--text-scale')) || 1

function setFlag(dataset: DOMStringMap, name: string, isSet: boolean) {
  if (isSet) dataset[name] = ''
  else delete dataset[name]
}

const cssName = (name: string) => `--${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`

/**
 * How far the interface is scaled down on a television that reports less than 1920 pixels of width: it gets the
 * interface of a 1920 wide one, drawn smaller.
 */
export function televisionCanvasScale(screen: LayoutScreen): number {
  return isTvLayout(screen) ? Math.min(screen.width / 1920, 1) : 1
}
