import { numberFormatLocale, type Language } from '../translations/languages.ts'

/** "512 B", "1.5 KB", "1.0 MB", or with the language's own units. */
export function formatFileSize(bytes: number, language: Language): string {
  const [byte, ...larger] = units[language]
  if (bytes < 1024) return `${Math.max(bytes, 0)} ${byte}`
  const step = bytes < 1024 ** 2 ? 0 : bytes < 1024 ** 3 ? 1 : 2
  const digits = { minimumFractionDigits: 1, maximumFractionDigits: 1 }
  formats[language] ??= new Intl.NumberFormat(numberFormatLocale(language), digits)
  return `${formats[language].format(bytes / 1024 ** (step + 1))} ${larger[step]}`
}

const units = {
  en: ['B', 'KB', 'MB', 'GB'],
  fr: ['o', 'Ko', 'Mo', 'Go'],
  es: ['B', 'KB', 'MB', 'GB'],
  ar: ['بايت', 'كيلوبايت', 'ميغابايت', 'غيغابايت'],
}
const formats: Partial<Record<Language, Intl.NumberFormat>> = {}
