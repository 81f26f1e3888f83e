import arrowLeft from '@phosphor-icons/core/assets/bold/arrow-left-bold.svg?raw'
import check from '@phosphor-icons/core/assets/bold/check-bold.svg?raw'
import warning from '@phosphor-icons/core/assets/duotone/warning-duotone.svg?raw'

/** The program's icons by what they mean. Add one here and it is in the gallery too. */
export const glyphs = {
  back: arrowLeft,
  check,
  warning,
} as const

export type IconName = keyof typeof glyphs
