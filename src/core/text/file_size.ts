import { numberFormatLocale, type Language } from '../translations/languages.ts'

/** "512 B", "1.5 KB", "1.0 MB": the units are the same in every language. */
export function formatFileSize(bytes: number, language: Language): string {
  if (bytes < 1024) return `${Math.max(bytes, 0)} B`
  const [unit, size] = bytes < 1024 ** 2 ? ['KB', 1024] : bytes < 1024 ** 3 ? ['MB', 1024 ** 2] : ['GB', 1024 ** 3]
  const digits = { minimumFractionDigits: 1, maximumFractionDigits: 1 }
  formats[language] ??= new Intl.NumberFormat(numberFormatLocale(language), digits)
  return `${formats[language].format(bytes / size)} ${unit}`
}

const formats: Partial<Record<Language, Intl.NumberFormat>> = {}
