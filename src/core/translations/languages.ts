import type { DayPeriodLabels } from '../text/clock.ts'
import { isolated } from '../text/isolated.ts'
import { buttonTexts } from './button_texts.ts'

/** The languages in the order in which they are offered. The first one is used if the device has none of them. */
export const supportedLanguages = ['en', 'ar', 'es', 'fr'] as const
export type Language = (typeof supportedLanguages)[number]

/**
 * The texts of a feature, each with its languages side by side, so that none is forgotten: a missing one is a type
 * error. A text with values is a function; its parameters are typed once, in the first language. `buttonTexts` are always
 * among them, and no other text may have the name of one.
 *
 *     const texts = defineTexts({
 *       saved: { en: 'Saved', fr: 'Enregistré', es: 'Guardado', ar: 'تم الحفظ' },
 *       savedAs: { en: (name: string) => `Saved as ${name}`, fr: (name) => `Enregistré sous ${name}`, … },
 *       savedFiles: counted({ … }),
 *     })
 *     texts(language).savedAs('List')
 */
export const defineTexts = <Texts extends object>(texts: {
  [Key in keyof Texts]: Key extends ButtonText ? 'a text of `buttonTexts` has this name' : Record<Language, Texts[Key]>
}) => defineLabels({ ...buttonTexts, ...texts } as TextsByLanguage<Texts & Record<ButtonText, string>>)
type ButtonText = keyof typeof buttonTexts

/** Like `defineTexts`, but without the `buttonTexts` among them: for names that are looked up by their keys. */
export function defineLabels<Texts extends object>(texts: TextsByLanguage<Texts>): (language: Language) => Texts {
  const built: Partial<Record<Language, Texts>> = {}
  return (language) => (built[language] ??= textsIn(language, texts) as Texts)
}
type TextsByLanguage<Texts> = { [Key in keyof Texts]: Record<Language, Texts[Key]> }

/** Makes a text in all languages with one function, for texts that differ only in some of their parts. */
export function inEveryLanguage<Text>(build: (language: Language) => Text): Record<Language, Text> {
  return { en: build('en'), fr: build('fr'), es: build('es'), ar: build('ar') }
}

/** The language that a stored code names exactly, or null ("follow the device") for any other text. */
export function parseSupportedLocale(code: string | null | undefined): Language | null {
  return supportedLanguages.find((language) => language === code) ?? null
}

/** The user's choice, else the first of the device's languages that we have. Script and country don't matter. */
export function resolveLanguage(chosen: Language | null, deviceLocales: readonly string[]): Language {
  if (chosen) return chosen
  for (const locale of deviceLocales) {
    const language = parseSupportedLocale(locale.split(/[-_]/, 1)[0]!.toLowerCase())
    if (language) return language
  }
  return supportedLanguages[0]
}

/** The locale for numbers. Arabic texts keep the digits 0 to 9. */
export function numberFormatLocale(language: Language): string {
  return language === 'ar' ? 'ar-u-nu-latn' : language
}

/** A whole number with the language's grouping. */
export function formatCount(language: Language, count: number): string {
  countFormats[language] ??= new Intl.NumberFormat(numberFormatLocale(language))
  return countFormats[language].format(count)
}

/** A count for places with little room: "999", "1.5K", "25K", "1.2M". */
export function formatCompactCount(language: Language, count: number): string {
  const format = (number: number, digits: number) =>
    new Intl.NumberFormat(numberFormatLocale(language), {
      minimumFractionDigits: digits,
      maximumFractionDigits: digits,
    }).format(number)
  if (count < 1000) return format(count, 0)
  if (count < 10_000) return `${format(count / 1000, 1)}K`
  if (count < 1_000_000) return `${format(Math.floor(count / 1000), 0)}K`
  return `${format(count / 1_000_000, 1)}M`
}

const countFormats: Partial<Record<Language, Intl.NumberFormat>> = {}

export function dayPeriodLabels(language: Language): DayPeriodLabels {
  return dayPeriods[language]
}

const dayPeriods: Record<Language, DayPeriodLabels> = {
  en: ['AM', 'PM'],
  fr: ['AM', 'PM'],
  es: ['a.\u00a0m.', 'p.\u00a0m.'],
  ar: ['ص', 'م'],
}

function textsIn(language: Language, texts: object): object {
  const entries = Object.entries(texts) as [string, Record<Language, unknown>][]
  return Object.fromEntries(entries.map(([key, text]) => [key, finished(language, text[language])]))
}

function finished(language: Language, text: unknown): unknown {
  if (typeof text === 'string') return typeset(language, text)
  if (typeof text !== 'function') {
    if (typeof text !== 'object' || text === null) return text
    const parts = Object.entries(text).map(([key, part]) => [key, finished(language, part)])
    return Array.isArray(text) ? parts.map(([, part]) => part) : Object.fromEntries(parts)
  }
  return (...values: unknown[]) => {
    const said: unknown = text(
      ...values.map((value) => (typeof value === 'string' ? embedded(language, value) : value)),
    )
    return typeof said === 'string' ? typeset(language, said) : said
  }
}

/** Keeps French punctuation on the same line as its word. */
const typeset = (language: Language, text: string) =>
  language === 'fr' ? text.replaceAll(/ (?=[:;?!»])|(?<=«) /g, '\u00a0') : text

const isArabic = /\p{Script=Arabic}/u
const isLatin = /\p{Script=Latin}/u

/**
 * Isolates a value that reads in the other direction, such as a name. Otherwise the punctuation around it would move.
 */
const embedded = (language: Language, value: string) =>
  (language === 'ar' ? isLatin : isArabic).test(value) ? isolated(value) : value
