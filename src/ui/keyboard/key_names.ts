import { defineLabels, type Language } from '../../core/translations/languages.ts'

export const keyboardTexts = defineLabels({
  keyboard: { en: 'Keyboard', fr: 'Clavier', es: 'Teclado', ar: 'لوحة المفاتيح' },
  shift: { en: 'Capital letters', fr: 'Majuscules', es: 'Mayúsculas', ar: 'أحرف كبيرة' },
  signs: { en: 'Signs', fr: 'Symboles', es: 'Símbolos', ar: 'رموز' },
  letters: { en: 'Letters', fr: 'Lettres', es: 'Letras', ar: 'حروف' },
  alphabet: { en: 'Other alphabet', fr: 'Autre alphabet', es: 'Otro alfabeto', ar: 'أبجدية أخرى' },
  delete: { en: 'Delete', fr: 'Supprimer', es: 'Borrar', ar: 'حذف' },
  clear: { en: 'Clear', fr: 'Effacer', es: 'Vaciar', ar: 'مسح' },
  caretLeft: { en: 'Cursor left', fr: 'Curseur à gauche', es: 'Cursor a la izquierda', ar: 'المؤشر إلى اليسار' },
  caretRight: { en: 'Cursor right', fr: 'Curseur à droite', es: 'Cursor a la derecha', ar: 'المؤشر إلى اليمين' },
  done: { en: 'Done', fr: 'Terminé', es: 'Listo', ar: 'تم' },
  search: { en: 'Search', fr: 'Rechercher', es: 'Buscar', ar: 'بحث' },
  space: { en: 'Space', fr: 'Espace', es: 'Espacio', ar: 'مسافة' },
})

/** What a screen reader says for a key's text. A lone sign needs a name, or it would be passed over in silence. */
export function spokenText(text: string, language: Language): string {
  if (text === ' ') return keyboardTexts(language).space
  return signNames[text]?.[languageColumns.indexOf(language)] ?? text
}

const languageColumns: readonly Language[] = ['en', 'fr', 'es', 'ar']

const signNames: Record<string, readonly [en: string, fr: string, es: string, ar: string]> = {
  '.': ['dot', 'point', 'punto', 'نقطة'],
  ',': ['comma', 'virgule', 'coma', 'فاصلة'],
  '،': ['Arabic comma', 'virgule arabe', 'coma árabe', 'فاصلة عربية'],
  ':': ['colon', 'deux-points', 'dos puntos', 'نقطتان'],
  ';': ['semicolon', 'point-virgule', 'punto y coma', 'فاصلة منقوطة'],
  '!': ['exclamation mark', 'point d’exclamation', 'signo de exclamación', 'علامة تعجب'],
  '?': ['question mark', 'point d’interrogation', 'signo de interrogación', 'علامة استفهام'],
  '؟': ['Arabic question mark', 'point d’interrogation arabe', 'signo de interrogación árabe', 'علامة استفهام عربية'],
  '/': ['slash', 'barre oblique', 'barra', 'شرطة مائلة'],
  '\\': ['backslash', 'barre oblique inverse', 'barra inversa', 'شرطة مائلة عكسية'],
  '-': ['hyphen', 'tiret', 'guion', 'شرطة'],
  _: ['underscore', 'tiret bas', 'guion bajo', 'شرطة سفلية'],
  '@': ['at', 'arobase', 'arroba', 'علامة آت'],
  '#': ['hash', 'dièse', 'almohadilla', 'علامة الرقم'],
  $: ['dollar', 'dollar', 'dólar', 'دولار'],
  '%': ['percent', 'pour cent', 'por ciento', 'بالمئة'],
  '&': ['ampersand', 'esperluette', 'et', 'علامة و'],
  '*': ['asterisk', 'astérisque', 'asterisco', 'نجمة'],
  '+': ['plus', 'plus', 'más', 'زائد'],
  '=': ['equals', 'égal', 'igual', 'يساوي'],
  "'": ['apostrophe', 'apostrophe', 'apóstrofo', 'فاصلة عليا'],
  '"': ['quotation mark', 'guillemet droit', 'comillas', 'علامة اقتباس'],
  '(': ['left bracket', 'parenthèse ouvrante', 'abrir paréntesis', 'قوس يسار'],
  ')': ['right bracket', 'parenthèse fermante', 'cerrar paréntesis', 'قوس يمين'],
  '[': ['left square bracket', 'crochet ouvrant', 'abrir corchete', 'قوس مربع يسار'],
  ']': ['right square bracket', 'crochet fermant', 'cerrar corchete', 'قوس مربع يمين'],
  '{': ['left brace', 'accolade ouvrante', 'abrir llave', 'قوس معقوف يسار'],
  '}': ['right brace', 'accolade fermante', 'cerrar llave', 'قوس معقوف يمين'],
  '<': ['less than', 'inférieur à', 'menor que', 'أصغر من'],
  '>': ['greater than', 'supérieur à', 'mayor que', 'أكبر من'],
  '|': ['vertical bar', 'barre verticale', 'barra vertical', 'خط عمودي'],
  '~': ['tilde', 'tilde', 'virgulilla', 'تيلدا'],
  '^': ['caret', 'accent circonflexe', 'acento circunflejo', 'علامة الإقحام'],
  '`': ['backtick', 'accent grave', 'acento grave', 'علامة التجريد'],
}
