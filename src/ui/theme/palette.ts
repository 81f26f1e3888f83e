import type { ThemeMode } from '../../core/settings/app_settings.ts'
import { contrastRatio, mixColours } from './contrast.ts'

/** Every colour that a screen paints, as CSS writes it. Style sheets use them as `var(--text-primary)` and so on. */
const dark = {
  background: '#0a0a0c',
  surface: '#111114',
  surfaceRaised: '#1a1a1f',
  surfaceHigh: '#22222a',
  glass: '#1a1a1fb8',
  border: '#1f1f25',
  borderStrong: '#2a2a33',
  borderStrongest: '#3a3a47',
  textPrimary: '#f7f7fa',
  textSecondary: '#a8a8b3',
  textTertiary: '#8a8a97',
  textDisabled: '#3f3f4a',
  onAccent: '#0a0a0c',
  onAccentAlt: '#0a0a0c',
  accent: '#ff6a2b',
  accentLight: '#ff8652',
  accentDeep: '#cc4a15',
  accentSoft: '#ff6a2b59',
  accentFaint: '#ff6a2b1f',
  success: '#30d158',
  warning: '#ffd60a',
  error: '#ff453a',
  live: '#ff3b30',
  recording: '#ff3b30',
  selectedSurface: '#22222a',
  separatorStrong: '#2a2a33',
  separator: '#1f1f25',
  backgroundDeepest: '#0a0a0c',
}

type FixedColours = Readonly<typeof dark>

export interface AppPalette extends FixedColours {
  /** The accent colour for text. It is readable on every surface, also on one that is tinted with the accent. */
  readonly accentText: string
}

const palettes: Record<ThemeMode, FixedColours> = {
  dark,
  amoled: { ...dark, background: '#000000', backgroundDeepest: '#000000' },
  light: {
    ...dark,
    background: '#f7f7fa',
    surface: '#ffffff',
    surfaceRaised: '#efeff3',
    surfaceHigh: '#e5e5ec',
    glass: '#ffffffb8',
    border: '#e0e0e6',
    borderStrong: '#cfcfd8',
    borderStrongest: '#a8a8b3',
    textPrimary: '#0a0a0c',
    textSecondary: '#45454f',
    textTertiary: '#6b6b78',
    textDisabled: '#b8b8c2',
    onAccent: '#f7f7fa',
    selectedSurface: '#e5e5ec',
    separatorStrong: '#cfcfd8',
    separator: '#e0e0e6',
    backgroundDeepest: '#f7f7fa',
  },
  appleDark: {
    ...dark,
    background: '#16161a',
    surface: '#26262a',
    surfaceRaised: '#313136',
    surfaceHigh: '#2c2c30',
    glass: '#14161a99',
    border: '#2a2a2c',
    borderStrong: '#3a3a3c',
    borderStrongest: '#3a3a3c',
    textPrimary: '#f5f5f7',
    textSecondary: '#a8a8ae',
    textTertiary: '#7c7c82',
    onAccent: '#1c1c1e',
    onAccentAlt: '#1c1c1e',
    accent: '#ff7847',
    accentLight: '#ff9670',
    accentDeep: '#ff7847',
    accentSoft: '#ff784759',
    accentFaint: '#ff78471f',
    live: '#ff453a',
    recording: '#ff453a',
    selectedSurface: '#3d3d44',
    separatorStrong: '#3a3a3c',
    separator: '#2a2a2c',
    backgroundDeepest: '#0e0e12',
  },
}

/** The default accent as ARGB, as the setting stores it. */
const defaultAccent = 0xffff6a2b

/** The colours of a mode, with the user's accent. With the default accent, each mode has an accent of its own. */
export function paletteForMode(mode: ThemeMode, accent = defaultAccent): AppPalette {
  const colours = accent === defaultAccent ? palettes[mode] : { ...palettes[mode], ...deriveAccentColours(accent) }
  return { ...colours, accentText: readableAccent(colours) }
}

/** Mixes as much of the text colour into the accent as it takes to be readable. */
function readableAccent({ accent, textPrimary, background, surface, surfaceRaised }: FixedColours) {
  const tinted = [background, surface, surfaceRaised].map((colour) => mixColours(colour, accent, tintShare))
  for (let share = 0; share < 1; share += 0.02) {
    const text = mixColours(accent, textPrimary, share)
    if (tinted.every((colour) => contrastRatio(text, colour) >= 4.5)) return text
  }
  return textPrimary
}

/** The share of the accent in a tinted surface: the opacity of `accentFaint`. */
const tintShare = 0x1f / 0xff

function deriveAccentColours(accent: number) {
  const rgb = [(accent >> 16) & 255, (accent >> 8) & 255, accent & 255] as const
  const { hue, saturation, lightness } = toHsl(rgb)
  const clamp = (value: number) => Math.min(Math.max(value, 0), 1)
  const hex = rgb.map((part) => part.toString(16).padStart(2, '0')).join('')
  return {
    accent: `#${hex}`,
    accentLight: hslColour(hue, saturation, clamp(lightness + 0.08)),
    accentDeep: hslColour(hue, clamp(saturation * 0.81), clamp(lightness - 0.14)),
    accentSoft: `#${hex}59`,
    accentFaint: `#${hex}1f`,
  }
}

const hslColour = (hue: number, saturation: number, lightness: number) =>
  `hsl(${hue.toFixed(2)} ${(saturation * 100).toFixed(2)}% ${(lightness * 100).toFixed(2)}%)`

function toHsl([red, green, blue]: readonly [number, number, number]) {
  const [r, g, b] = [red / 255, green / 255, blue / 255]
  const max = Math.max(r, g, b)
  const spread = max - Math.min(r, g, b)
  const lightness = max - spread / 2
  const saturation = spread === 0 ? 0 : spread / (1 - Math.abs(2 * lightness - 1))
  const sixth =
    spread === 0 ? 0 : max === r ? ((g - b) / spread + 6) % 6 : max === g ? (b - r) / spread + 2 : (r - g) / spread + 4
  return { hue: sixth * 60, saturation, lightness }
}
