export interface TextStyle {
  readonly fontFamily: string
  readonly fontSize: number
  /** In pixels. */
  readonly lineHeight: number
  readonly fontWeight: number
  /** In pixels. */
  readonly letterSpacing: number
}

const display = "'InterDisplay', 'Inter Variable', system-ui, sans-serif"
const text = "'Inter Variable', system-ui, sans-serif"

/** Name, size, line, weight, letter spacing in em, family. */
const scale = [
  ['typeHero', 40, 48, 700, -0.02, display],
  ['typeDisplay', 32, 40, 700, -0.02, display],
  ['typeHeadline', 26, 32, 600, -0.01, display],
  ['typeTitle', 22, 28, 600, 0, text],
  ['typeSubtitle', 18, 24, 600, 0, text],
  ['typeBodyStrong', 16, 22, 500, 0, text],
  ['typeBody', 15, 22, 400, 0, text],
  ['typeCaption', 13, 18, 400, 0, text],
  ['typeLabel', 12, 16, 600, 0.04, text],
  ['typeOverline', 10, 14, 700, 0.08, text],
] as const

export type TypeStyleName = (typeof scale)[number][0]
export type TypeScale = Readonly<Record<TypeStyleName, TextStyle>>

/** The ten text styles; a television shows them larger, since it is watched from further away. */
export function buildTypeScale({ television = false } = {}): TypeScale {
  const factor = television ? 1.35 : 1
  return Object.fromEntries(
    scale.map(([name, size, line, fontWeight, spacing, fontFamily]) => {
      const fontSize = Math.round(size * factor)
      return [
        name,
        { fontFamily, fontSize, lineHeight: Math.round(line * factor), fontWeight, letterSpacing: fontSize * spacing },
      ]
    }),
  ) as unknown as TypeScale
}
