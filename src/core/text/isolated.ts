import type { Language } from '../translations/languages.ts'

/** Keeps a text in its own reading direction, whatever stands around it. */
export const isolated = (text: string) => `\u2068${text}\u2069`

/**
 * A mark to put before a notice that begins with a name. The first letter decides whether a notice reads from the left or
 * the right, and the name may be in another language than the rest.
 */
export const directionMark = (language: Language) => (language === 'ar' ? '\u200f' : '\u200e')
