import { defineTexts, type Language } from '../../../core/translations/languages.ts'
import type { Track } from '../player_engine.ts'

/** How people tell tracks apart: by their languages, and by their titles where these say more. Those alike are counted. */
export function trackNames(tracks: readonly Track[], language: Language): string[] {
  const counts = new Map<string, number>()
  return tracks.map((track) => {
    const name = nameOf(track, language)
    const count = (counts.get(name) ?? 0) + 1
    counts.set(name, count)
    return count === 1 ? name : `${name} ${count}`
  })
}

/** One code for each language: French is "fr", "fra" and "fre". Others stay as they are. */
export function languageCode(code: string | null | undefined): string {
  // Of teletext some list the language of each page.
  const [first = ''] = (code ?? '').trim().toLowerCase().split(',')
  return languageName(first, 'en') ? new Intl.Locale(first).baseName : first
}

function nameOf({ language: code, title }: Track, language: Language): string {
  const text = texts(language)
  const found = languageCode(code)
  const name = languageName(found, language) ?? text.broadcasters[found]
  // What is no code may be the language's name itself.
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
  /** Codes that they have agreed on. */
  broadcasters: {
    en: { qaa: 'Original language', qad: 'Audio description' },
    fr: { qaa: 'Version originale', qad: 'Audiodescription' },
    es: { qaa: 'Idioma original', qad: 'Audiodescripción' },
    ar: { qaa: 'اللغة الأصلية', qad: 'وصف صوتي' },
  },
})
