import { defineTexts, resolveLanguage } from '../core/translations/languages.ts'
import { buildTypeScale, fontFamily, type TextStyle } from '../ui/type/type_scale.ts'

const texts = defineTexts({
  title: {
    en: 'Something went wrong',
    fr: 'Un problème est survenu',
    es: 'Algo ha salido mal',
    ar: 'حدث خطأ ما',
  },
  advice: {
    en: 'Close the app and open it again. If it keeps happening, contact your provider.',
    fr: 'Fermez l’application puis rouvrez-la. Si cela persiste, contactez votre fournisseur.',
    es: 'Cierra la aplicación y vuelve a abrirla. Si sigue ocurriendo, contacta con tu proveedor.',
    ar: 'أغلق التطبيق ثم افتحه من جديد. إذا استمرت المشكلة، تواصل مع مزوّد الخدمة.',
  },
})

/**
 * Replaces the whole page. It needs nothing that may have failed: no settings, no database, no state, not even the
 * library that draws the other screens.
 */
export function showFatalErrorScreen() {
  const language = resolveLanguage(null, navigator.languages)
  const { title, advice } = texts(language)
  const { typeTitle, typeBody } = buildTypeScale()
  showNotice({
    language,
    glyph: warningGlyph,
    lines: [
      { text: title, style: typeTitle, color: '#f7f7fa' },
      { text: advice, style: typeBody, color: '#a8a8b3' },
    ],
  })
}

/** A page of its own with a glyph and centred lines, drawn without anything else of the program. */
export function showNotice({
  language,
  glyph,
  lines,
}: {
  language: string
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
