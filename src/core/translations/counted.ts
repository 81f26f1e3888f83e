import { formatCount, inEveryLanguage, type Language } from './languages.ts'

/**
 * A text that changes with a number, written as `{n}` in its forms. "one" is for exactly 1, so it may say "a channel".
 * A missing form is replaced by "other", or for 2 by "few" if there is one. A text without forms never changes.
 */
export function counted(forms: CountedForms): Record<Language, CountedText> {
  return inEveryLanguage((language) => {
    const own: ArabicForms = typeof forms[language] === 'string' ? { other: forms[language] } : forms[language]
    return (count, shown = formatCount(language, count)) => chooseForm(own, count).replace('{n}', () => shown)
  })
}

/** `shown` is the number as written in the text: "1.2K" in place of "1,234" where there is little room. */
export type CountedText = (count: number, shown?: string) => string

interface Forms {
  zero?: string
  one?: string
  other: string
}

interface ArabicForms extends Forms {
  two?: string
  /** 3 to 10, 103 to 110 … */
  few?: string
  /** 11 to 99, 111 to 199 … */
  many?: string
}

interface CountedForms {
  en: string | Forms
  es: string | Forms
  /** French needs a form for 0: it is singular there, but "one" may say "a channel", and "other" is the plural. */
  fr: string | (Forms & { zero: string })
  ar: string | ArabicForms
}

/** Chooses by the plural rules of all languages at once: "two", "few" and "many" only occur in Arabic texts. */
function chooseForm({ zero, one, two, few, many, other }: ArabicForms, count: number): string {
  if (count === 0) return zero ?? other
  if (count === 1) return one ?? other
  if (count === 2) return two ?? few ?? other
  const lastTwoDigits = count % 100
  if (lastTwoDigits >= 3 && lastTwoDigits <= 10) return few ?? other
  if (lastTwoDigits >= 11) return many ?? other
  return other
}
