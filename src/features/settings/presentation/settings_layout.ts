import { isTvLayout, type LayoutScreen } from '../../../core/device/layout.ts'
import { televisionCanvasScale } from '../../../ui/theme/theme.ts'

/** Where things stand on televisions and tablets, in pixels of the page. */
export interface SettingsLayout {
  readonly side: number
  readonly top: number
  readonly bottom: number
  readonly railWidth: number
  /** Space between the rail and the page. `side` is added to it, since the rail itself touches the screen's edge. */
  readonly railGap: number
  readonly columnWidth: number
  readonly panelGap: number
  /** Width of the pane that explains the row in focus; 0 where there is no room for one. */
  readonly panelWidth: number
}

export function settingsLayout(screen: LayoutScreen, textScale = 1): SettingsLayout {
  const television = isTvLayout(screen)
  const scale = televisionCanvasScale(screen)
  const [width, height] = [screen.width / scale, screen.height / scale]
  // Keeps a distance from the edges of the screen, since a television may cut them off.
  const edge = (size: number, share: number, lowest: number, highest: number) =>
    Math.max(clamp(size * share, lowest, highest), television ? size * 0.025 : 0)
  const side = Math.min(edge(width, 0.033, 24, 80), width / 2)
  const inner = width - 2 * side
  // The width of the longest section name, and of the icon and space beside it.
  const namesWidth = 128 * textScale + 80
  const railWidth = Math.min(clamp(inner * 0.185, namesWidth, 400), inner)
  const gap = clamp(inner * 0.021, 16, 48)
  const railGap = Math.min(gap, inner - railWidth)
  const rest = inner - railWidth - railGap
  const column = clamp(rest * 0.54, 420, 820)
  const panel = rest - column - gap
  return {
    side,
    top: edge(height, 0.033, 16, 48),
    bottom: edge(height, 0.026, 14, 40),
    railWidth,
    railGap,
    ...(panel < 320
      ? { columnWidth: rest, panelGap: 0, panelWidth: 0 }
      : { columnWidth: column, panelGap: gap, panelWidth: Math.min(panel, 640) }),
  }
}

/** Widens the appearance page's pane, which also shows the options to choose from, and a sample of a colour. */
export function appearanceLayout(layout: SettingsLayout): SettingsLayout {
  const { columnWidth, panelGap, panelWidth } = layout
  const all = Math.min(columnWidth + panelGap + panelWidth, 1300)
  if (all < 640) return layout
  const column = (all - 32) * 0.6
  return { ...layout, columnWidth: column, panelGap: 32, panelWidth: all - 32 - column }
}

/** How many colours stand side by side: circles of 44 pixels, 12 apart. */
export const swatchColumns = (width: number) => clamp(Math.floor((width + 12) / 56), 2, 8)

const clamp = (value: number, lowest: number, highest: number) => Math.min(Math.max(value, lowest), highest)
