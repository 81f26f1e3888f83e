import type { ThemeMode } from '../../core/settings/app_settings.ts'

/** A text style. Its sizes are in pixels. */
export interface TextStyle {
  readonly fontSize: number
  readonly lineHeight: number
  readonly fontWeight: number
  readonly letterSpacing: number
  /** Uses the font's display cut, for large titles. */
  readonly isDisplay: boolean
  readonly isTabular: boolean
}

export const fontFamily = "'Inter Variable', 'Noto Sans Arabic', system-ui, sans-serif"

type Row = readonly [size: number, line: number, weight: number, spacingInEm: number, cut?: 'display' | 'tabular']

const standardScale = {
  typeHero: [40, 48, 700, -0.02, 'display'],
  typeDisplay: [32, 40, 700, -0.02, 'display'],
  typeHeadline: [26, 32, 600, -0.01, 'display'],
  typeTitle: [22, 28, 600, 0],
  typeSubtitle: [18, 24, 600, 0],
  typeBodyStrong: [16, 22, 500, 0],
  typeBody: [15, 22, 400, 0],
  typeCaption: [13, 18, 400, 0],
  typeLabel: [12, 16, 600, 0.04],
  typeOverline: [10, 14, 700, 0.08],
} satisfies Record<string, Row>

export type TypeStyleName = keyof typeof standardScale
export type TypeScale = Readonly<Record<TypeStyleName, TextStyle>>

const appleDarkScale: Record<TypeStyleName, Row> = {
  typeHero: [32, 38, 700, -0.04, 'display'],
  typeDisplay: [32, 38, 700, -0.04, 'display'],
  typeHeadline: [26, 32, 600, -0.02, 'display'],
  typeTitle: [22, 28, 600, 0],
  typeSubtitle: [17, 22, 600, 0],
  typeBodyStrong: [15, 20, 500, 0],
  typeBody: [17, 24, 400, 0],
  typeCaption: [13, 18, 400, 0, 'tabular'],
  typeLabel: [12, 16, 600, 0.02],
  typeOverline: [11, 14, 600, 0.04],
}

/** The ten text styles. A television shows them larger, since it is watched from further away. */
export function buildTypeScale({
  mode = 'dark',
  television = false,
}: { mode?: ThemeMode; television?: boolean } = {}): TypeScale {
  const factor = television ? 1.35 : 1
  const rows: Record<TypeStyleName, Row> = mode === 'appleDark' ? appleDarkScale : standardScale
  return Object.fromEntries(
    Object.entries(rows).map(([name, [size, line, fontWeight, spacing, cut]]) => {
      const fontSize = Math.round(size * factor)
      const style: TextStyle = {
        fontSize,
        lineHeight: Math.round(line * factor),
        fontWeight,
        letterSpacing: fontSize * spacing,
        isDisplay: cut === 'display',
        isTabular: cut === 'tabular',
      }
      return [name, style]
    }),
  ) as Record<TypeStyleName, TextStyle>
}
