/*
 * Turns a technical English message into a sentence in the user's language. An HTTP status in the
 * message is looked for first; after that the patterns are tried from top to bottom, and the key
 * of the first match picks the text. A message that matches nothing comes back unchanged, still in
 * English.
 */
import { defineTexts, type Language } from '../../../core/translations/languages.ts'

/** What the host and the engines have written down in English, as the user reads it. Words that nobody knows stay. */
export function failureSentence(message: string, language: Language): string {
  const text = texts(language)
  // Takes three digits that stand alone after `HTTP` and one space. `HTTP 404 from host` gives
  // `404`, while `HTTP/1.1 404` and `http 404` give undefined and go on to the patterns.
  const status = /\bHTTP (\d{3})\b/.exec(message)?.[1]
  // Has to come before the patterns: `HTTP 504 Gateway Timeout` would otherwise match `slow`, and
  // the user would lose the number.
  if (status) return text.answered(status)
  // Several patterns can match, so the order of the table decides. `stream timed out` fits both
  // `quiet` and `slow` and gives `quiet`; `connection timed out` fits `slow` alone. A narrow
  // pattern must stay above a broader one.
  const known = reasons.find(([, pattern]) => pattern.test(message))
  return known ? text[known[0]] : message
}

/** The first one that fits counts. */
const reasons = [
  ['quiet', /stream timed out|stalled|stopped responding|stands still/i],
  ['slow', /timed out|timeout|did not start within/i],
  ['noPicture', /no video frame/i],
  ['certificate', /certificate|\bTLS\b|\bSSL\b|handshake/i],
  ['unreachable', /connection refused|host not found|cannot reach|network failed/i],
  ['broken', /connection broke|stream (?:has )?ended|sent nothing/i],
  ['busy', /another stream test/i],
  ['wrongAddress', /unsupported address|address of an unknown kind/i],
  ['noStream', /text in place of the stream/i],
  ['full', /max connection|concurrent|too many connection|needs the connection/i],
  ['format', /codec|decoder|unsupported format|demuxer|no playable|ffmpeg/i],
] as const

/**
 * Apart from `answered`, whose entries are functions of the status, the texts are plain strings,
 * because `failureSentence` returns them as they are. A new reason needs the same key here and in
 * `reasons`.
 */
const texts = defineTexts({
  answered: {
    en: (status: string) => `The server answered HTTP ${status}`,
    fr: (status) => `Le serveur a répondu HTTP ${status}`,
    es: (status) => `El servidor respondió HTTP ${status}`,
    ar: (status) => `أجاب الخادم HTTP ${status}`,
  },
  quiet: {
    en: 'The stream went quiet',
    fr: 'Le flux ne donne plus rien',
    es: 'La transmisión dejó de enviar datos',
    ar: 'توقف البث عن إرسال البيانات',
  },
  slow: {
    en: 'The server took too long to answer',
    fr: 'Le serveur a mis trop de temps à répondre',
    es: 'El servidor tardó demasiado en responder',
    ar: 'استغرق الخادم وقتاً طويلاً للرد',
  },
  noPicture: {
    en: 'No picture came',
    fr: "Aucune image n'est arrivée",
    es: 'No llegó ninguna imagen',
    ar: 'لم تصل أي صورة',
  },
  busy: {
    en: 'Another stream test is still running',
    fr: 'Un autre test de flux est encore en cours',
    es: 'Todavía hay otra prueba de emisión en curso',
    ar: 'لا يزال اختبار بث آخر جارياً',
  },
  wrongAddress: {
    en: 'This kind of address is not supported',
    fr: "Ce type d'adresse n'est pas pris en charge",
    es: 'Este tipo de dirección no es compatible',
    ar: 'هذا النوع من العناوين غير مدعوم',
  },
  certificate: {
    en: "The server's certificate is not valid",
    fr: "Le certificat du serveur n'est pas valide",
    es: 'El certificado del servidor no es válido',
    ar: 'شهادة الخادم غير صالحة',
  },
  unreachable: {
    en: "The server couldn't be reached",
    fr: 'Le serveur est injoignable',
    es: 'No se pudo llegar al servidor',
    ar: 'تعذّر الوصول إلى الخادم',
  },
  broken: {
    en: 'The connection broke off',
    fr: "La connexion s'est interrompue",
    es: 'La conexión se interrumpió',
    ar: 'انقطع الاتصال',
  },
  noStream: {
    en: 'The provider sent a text in place of the stream',
    fr: 'Le fournisseur a envoyé un texte à la place du flux',
    es: 'El proveedor envió un texto en lugar de la emisión',
    ar: 'أرسل المزوّد نصاً بدلاً من البث',
  },
  full: {
    en: "The provider's connection limit was reached",
    fr: 'La limite de connexions du fournisseur était atteinte',
    es: 'Se alcanzó el límite de conexiones del proveedor',
    ar: 'تم بلوغ حد الاتصالات لدى المزوّد',
  },
  format: {
    en: "The stream's format couldn't be played",
    fr: "Le format du flux n'a pas pu être lu",
    es: 'No se pudo reproducir el formato de la emisión',
    ar: 'تعذّر تشغيل صيغة البث',
  },
})
