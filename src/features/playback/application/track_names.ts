import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import type { Track } from '../player_engine.ts'

/** The names of tracks for the user: the language, and the title if it says more. Equal names are numbered. */
export function trackNames(tracks: readonly Track[], language: Language): string[] {
  const counts = new Map<string, number>()
  return tracks.map((track) => {
    const name = nameOf(track, language)
    const count = (counts.get(name) ?? 0) + 1
    counts.set(name, count)
    return count === 1 ? name : `${name} ${count}`
  })
}

/** The same code for all codes of a language: "fra" and "fre" become "fr". Unknown texts stay as they are. */
export function languageCode(code: string | null | undefined): string {
  // Some teletext tracks list the language of each page.
  const [first = ''] = (code ?? '').trim().toLowerCase().split(',')
  return languageName(first, 'en') ? new Intl.Locale(first).baseName : first
}

function nameOf({ language: code, title }: Track, language: Language): string {
  const text = texts(language)
  const found = languageCode(code)
  const name = languageName(found, language) ?? text.broadcasters[found]
  // A text that is no code may be the language's name itself.
  if (!name) return [found.length > 3 && code, title].filter(Boolean).join(' · ') || text.untitled
  const others = [found, 'en'].map((locale) => languageName(found, locale))
  const saysMore = ![name, ...others].some((known) => known?.toLowerCase() === title?.trim().toLowerCase())
  return [name.charAt(0).toLocaleUpperCase(language) + name.slice(1), saysMore && title].filter(Boolean).join(' · ')
}

function languageName(code: string, locale: string): string | undefined {
  try {
    return new Intl.DisplayNames(locale, { type: 'language', fallback: 'none' }).of(code)
  } catch {
    return undefined // no code at all
  }
}

const texts = defineTexts<{ untitled: string; broadcasters: Readonly<Record<string, string>> }>({
  untitled: { en: 'Untitled track', fr: 'Piste sans titre', es: 'Pista sin título', ar: 'مسار بدون عنوان' },
  /** Names for the codes that broadcasters use in addition to the standard language codes. */
  broadcasters: {
    en: { qaa: 'Original language', qad: 'Audio description' },
    fr: { qaa: 'Version originale', qad: 'Audiodescription' },
    es: { qaa: 'Idioma original', qad: 'Audiodescripción' },
    ar: { qaa: 'اللغة الأصلية', qad: 'وصف صوتي' },
  },
})
