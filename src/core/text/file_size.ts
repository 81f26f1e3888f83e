import { numberFormatLocale, type Language } from '../translations/languages.ts'

/** "512 B", "1.5 KB", "1.0 MB"; in French "512 o", "1,5 Ko", "1,0 Mo". */
export function formatFileSize(bytes: number, language: Language): string {
  const byte = language === 'fr' ? 'o' : 'B'
  if (bytes < 1024) return `${Math.max(bytes, 0)} ${byte}`
  const [unit, size] = bytes < 1024 ** 2 ? ['K', 1024] : bytes < 1024 ** 3 ? ['M', 1024 ** 2] : ['G', 1024 ** 3]
  const digits = { minimumFractionDigits: 1, maximumFractionDigits: 1 }
  formats[language] ??= new Intl.NumberFormat(numberFormatLocale(language), digits)
  return `${formats[language].format(bytes / size)} ${unit}${byte}`
}

const formats: Partial<Record<Language, Intl.NumberFormat>> = {}
