import { defineTexts, resolveLanguage, type Language } from '../core/translations/languages.ts'
import { playlistForReload } from '../features/library/application/playlist_selection.ts'
import { keyPressOf, type KeyName } from '../ui/focus/keys.ts'
import { buildTypeScale, fontFamily, type TextStyle } from '../ui/type/type_scale.ts'

const texts = defineTexts({
  title: {
    en: 'Something went wrong',
    fr: 'Un problème est survenu',
    es: 'Algo ha salido mal',
    ar: 'حدث خطأ ما',
  },
  advice: {
    en: 'Press OK or tap the screen to start again. If it keeps happening, contact your provider.',
    fr: 'Appuie sur OK ou touche l’écran pour redémarrer. Si cela persiste, contacte ton fournisseur.',
    es: 'Pulsa OK o toca la pantalla para empezar de nuevo. Si sigue ocurriendo, contacta con tu proveedor.',
    ar: 'اضغط على OK أو المس الشاشة للبدء من جديد. إذا استمرت المشكلة، تواصل مع مزوّد الخدمة.',
  },
})

const startedAfreshKey = 'startedAfreshAt'
/**
 * A program that fails twice within this time does so because of the open page or playlist, so the next start leads home,
 * to the default playlist.
 */
const soonMs = 60_000

/**
 * Replaces the whole page; whatever the user does starts the program afresh. It needs nothing that may have failed: no
 * settings, no database, no state, not even the library that draws the other screens.
 */
export function showFatalErrorScreen() {
  const language = noticeLanguage()
  const { title, advice } = texts(language)
  const { typeTitle, typeBody } = buildTypeScale()
  const page = showNotice({
    language,
    glyph: warningGlyph,
    lines: [
      { text: title, style: typeTitle, color: '#f7f7fa' },
      { text: advice, style: typeBody, color: '#a8a8b3' },
    ],
  })
  const failsAgain = Date.now() - Number(sessionStorage.getItem(startedAfreshKey)) < soonMs
  const address = failsAgain ? '/home' : location.pathname + location.search
  const startAfresh = () => {
    if (failsAgain) sessionStorage.removeItem(playlistForReload)
    sessionStorage.setItem(startedAfreshKey, String(Date.now()))
    location.replace(address)
  }
  onAnswer(page, ['ok', 'back', 'menu'], startAfresh)
  // The browser's own Back button causes this event.
  window.addEventListener('popstate', startAfresh)
}

/**
 * Runs the action when the user taps the page or presses one of the keys. A press that began before this call doesn't
 * count: it may have caused the failure.
 */
export function onAnswer(page: HTMLElement, keys: readonly KeyName[], action: () => void) {
  page.addEventListener('pointerdown', () => page.addEventListener('click', action), { once: true })
  // The timeout leaves out the key event that is being handled now.
  setTimeout(() =>
    window.addEventListener('keydown', (event) => {
      const { key, phase } = keyPressOf(event)
      if (phase === 'down' && keys.includes(key)) action()
    }),
  )
}

/** The language that the page has shown so far. */
export const noticeLanguage = () => resolveLanguage(null, [document.documentElement.lang])

/** Replaces the whole page by a glyph and centred lines. Needs no style sheet and no state, which may have failed. */
export function showNotice({
  language,
  glyph,
  lines,
}: {
  language: Language
  glyph?: string
  lines: { text: string; style: TextStyle; color: string }[]
}): HTMLElement {
  document.documentElement.lang = language
  document.documentElement.dir = language === 'ar' ? 'rtl' : 'ltr'
  const page = document.createElement('main')
  page.setAttribute('role', 'alert')
  Object.assign(page.style, {
    position: 'fixed',
    inset: '0',
    zIndex: '1000',
    boxSizing: 'border-box',
    padding: '32px',
    display: 'flex',
    flexDirection: 'column',
    alignItems: 'center',
    justifyContent: 'center',
    textAlign: 'center',
    background: '#0a0a0c',
  })
  if (glyph !== undefined) {
    const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
    drawing.setAttribute('viewBox', '0 0 256 256')
    drawing.setAttribute('aria-hidden', 'true')
    Object.assign(drawing.style, { width: '56px', height: '56px', marginBottom: '8px', color: '#ffd60a' })
    drawing.innerHTML = glyph
    page.append(drawing)
  }
  for (const { text, style, color } of lines) {
    const line = document.createElement('p')
    line.textContent = text
    Object.assign(line.style, {
      margin: '12px 0 0',
      color,
      fontFamily,
      fontSize: `${style.fontSize}px`,
      lineHeight: `${style.lineHeight}px`,
      fontWeight: style.fontWeight,
      letterSpacing: `${style.letterSpacing}px`,
    })
    page.append(line)
  }
  document.body.replaceChildren(page)
  return page
}

const warningGlyph = `
  <path d="M142 40 L236 200 a16 16 0 0 1 -14 24 H34 a16 16 0 0 1 -14 -24 L114 40 a16 16 0 0 1 28 0Z" fill="currentColor" opacity=".2"/>
  <path d="M142 40 L236 200 a16 16 0 0 1 -14 24 H34 a16 16 0 0 1 -14 -24 L114 40 a16 16 0 0 1 28 0Z" fill="none" stroke="currentColor" stroke-width="16" stroke-linejoin="round"/>
  <path d="M128 104v40" fill="none" stroke="currentColor" stroke-width="16" stroke-linecap="round"/>
  <circle cx="128" cy="180" r="12" fill="currentColor"/>`
