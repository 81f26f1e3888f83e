import { isDiskFull } from './disk_full.ts'
import { isDamagedDatabase, sqliteCode, sqliteErrorCode } from './sqlite_errors.ts'
import { redactErrorText } from '../log/redaction.ts'
import { failureSentence, type StreamFailure } from './stream_failure.ts'
import type { HttpFailureKind } from '../network/http.ts'
import { countedSeconds } from '../translations/app_localizations.ts'
import { defineTexts, type Language } from '../translations/languages.ts'

export interface MessageContext {
  language: Language
  connectTimeoutSeconds: number
  receiveTimeoutSeconds: number
}

/** One short sentence for the user about any failure that reaches a screen. */
export function userMessageForError(error: unknown, context: MessageContext): string {
  const texts = failureTexts(context.language)
  const message = knownMessage(error, texts, context)
  if (message !== null) return message
  const text = error instanceof Error ? error.message : typeof error === 'string' ? error : ''
  return redactErrorText(text) || texts.generic
}

/**
 * The sentence for an error while a playlist is added or its login tested. It says more than the usual sentence, since
 * the user can correct the address or login at once.
 */
export function importFailureMessage(error: unknown, context: MessageContext): string {
  const texts = importTexts(context.language)
  return knownMessage(error, texts, context) ?? texts.generic
}

/** What an uncaught error means: the user has cancelled something, the failure may pass, or the program is broken. */
export type FailureKind = 'cancelled' | 'passing' | 'broken'

/** Tells what an uncaught error means, by its sentence for the user. An error without a sentence is a fault of ours. */
export function failureKind(error: unknown): FailureKind {
  const texts = failureTexts('en')
  const message = knownMessage(error, texts, { language: 'en', connectTimeoutSeconds: 0, receiveTimeoutSeconds: 0 })
  if (message === null) return 'broken'
  return message === texts.cancelled ? 'cancelled' : 'passing'
}

/** The sentence of the error, or of its nearest cause that has one: errors that wrap others often say less. */
function knownMessage(error: unknown, texts: Texts, context: MessageContext): string | null {
  const seen = new Set<unknown>() // the causes may form a loop
  for (let at = error; at instanceof Error && !seen.has(at); at = at.cause) {
    seen.add(at)
    const message = ownMessage(at, texts, context) ?? platformMessage(at, texts)
    if (message !== null) return message
  }
  return null
}

export type NetworkErrorKind =
  | 'dnsFailure'
  | 'connectFailure'
  | 'connectTimeout'
  | 'tlsFailure'
  | 'readTimeout'
  | 'generic'

/** What the user should check after an Xtream Codes server has answered with an error. */
export type ServerErrorHint = 'none' | 'checkCredentials' | 'checkHost'

type Texts = ReturnType<typeof failureTexts>

/** Makes the sentence for the user, from the fields of the error's class. */
type Sentence = (texts: Texts, error: never, context: MessageContext) => string

/**
 * One row for every class that `sendableError` registers: its sentence for the user, or null. An error without a
 * sentence, whose causes have none either, is treated as a fault of ours.
 */
const sentences = {
  M3uXtreamFallbackHint: (texts, { status }: { status: number | null }) => texts.looksXtream(status),
  M3uNotAPlaylistException: (texts) => texts.notPlaylist,
  M3uTooLargeException: (texts) => texts.providerMalformed,
  XtreamAuthException: (texts) => texts.credentials,
  XtreamAccountEnded: (texts, { end }: { end: 'expired' | 'banned' }) => texts[end],
  XtreamFormatException: (texts) => texts.providerMalformed,
  XtreamNetworkException: (texts, { kind }: { kind: NetworkErrorKind }, context: MessageContext) =>
    ({
      dnsFailure: texts.providerDns,
      connectFailure: texts.providerConnect,
      connectTimeout: texts.connectTimeout(context.connectTimeoutSeconds),
      tlsFailure: texts.providerTls,
      readTimeout: texts.providerReadTimeout(context.receiveTimeoutSeconds),
      generic: texts.providerNetwork,
    })[kind],
  XtreamServerException: (texts, { status, hint }: { status: number | null; hint: ServerErrorHint }) => {
    const [withStatus, without] = {
      none: [texts.providerStatus, texts.providerError] as const,
      checkCredentials: [texts.providerStatusCredentials, texts.providerErrorCredentials] as const,
      checkHost: [texts.providerStatusHost, texts.providerErrorHost] as const,
    }[hint]
    return status == null ? without : withStatus(status)
  },
  EpgFetchException: (texts, { status }: { status: number | null }) =>
    status == null ? texts.epgDownload : texts.epgStatus(status),
  NoGuideSource: (texts) => texts.epgNoSource,
  GuideTooLarge: (texts) => texts.epgTooLarge,
  NoFittingProgramme: (texts) => texts.epgFitsNothing,
  EpgFormatException: (texts) => texts.epgMalformed,
  HttpFailure: (texts, { kind }: { kind: HttpFailureKind }, context: MessageContext) =>
    ({
      connectTimeout: texts.connectTimeout(context.connectTimeoutSeconds),
      sendTimeout: texts.connectTimeout(context.connectTimeoutSeconds),
      receiveTimeout: texts.serverReadTimeout(context.receiveTimeoutSeconds),
      badCertificate: texts.tlsRejected,
      tlsError: texts.networkError,
      connectionError: texts.unreachable,
      cancelled: texts.cancelled,
      unknown: texts.networkError,
    })[kind],
  PortalApiException: (texts, { code }: { code: string }) => texts[portalReasons[code] ?? 'portalFailed'],
  PortalContentRefusedException: (texts) => texts.portalFailed,
  PortalTooSlow: (texts) => texts.portalFailed,
  NoPortalKeyException: (texts) => texts.portalNotAsked,
  SchemaOpenLeaseTimeout: (texts) => texts.dbBusy,
  NewerSchema: (texts) => texts.dbNewer,
  DiskFull: (texts) => texts.diskFull,
  ConnectionLost: (texts) => texts.interrupted,
  AbortError: (texts) => texts.cancelled,
  PlaylistLimitReached: (texts, { most }: { most: number }) => texts.playlistLimit(most),
  PlaylistNotFound: (texts) => texts.playlistGone,
  PlaylistLocked: (texts) => texts.playlistLocked,
  ImportCancelled: (texts) => texts.cancelled,
  StreamError: (_, { failure }: { failure: StreamFailure }, { language }: MessageContext) =>
    failureSentence(failure, language),

  PlaylistImportException: null,
  PortalPlaylistNotLoaded: null,
  PortalKeyNotStored: null,
  ClaimLost: null,
  SizeLimitExceeded: null,
  ImageRefused: null,
  PathOutsideProgram: null,
  UnknownCall: null,
} satisfies Record<string, Sentence | null>

export type ErrorName = keyof typeof sentences

/** The fields that a class needs for its sentence. */
export type FieldsOf<Name extends ErrorName> = (typeof sentences)[Name] extends (
  texts: Texts,
  error: infer Fields,
  ...more: never[]
) => string
  ? Fields
  : unknown

const portalReasons: Record<string, 'portalNoKey' | 'portalKeyRefused' | 'portalBusy' | 'portalOutdated'> = {
  portal_key_missing: 'portalNoKey',
  portal_key_invalid: 'portalKeyRefused',
  device_revoked: 'portalKeyRefused',
  rate_limited: 'portalBusy',
  app_update_required: 'portalOutdated',
  gone: 'portalOutdated',
}

function ownMessage(error: Error, texts: Texts, context: MessageContext): string | null {
  if (!Object.hasOwn(sentences, error.name)) return null
  const sentence: Sentence | null = sentences[error.name as ErrorName]
  return sentence && sentence(texts, error as never, context)
}

/** The sentence for errors of SQLite, files, sockets and decoders, which are told apart by their codes. */
function platformMessage(error: Error, texts: Texts): string | null {
  if (isDiskFull(error)) return texts.diskFull
  const sqliteResult = sqliteErrorCode(error)
  if (sqliteResult === sqliteCode.busy || sqliteResult === sqliteCode.locked) return texts.dbBusy
  if (isDamagedDatabase(error)) return texts.dbDamaged
  if (sqliteResult !== undefined) return texts.storage
  const code = String((error as { code?: unknown }).code)
  if (/^(?:ECONN|EHOST|ENET|EAI_|ENOTFOUND|ETIMEDOUT|EPIPE|UND_ERR_|HPE_|ERR_HTTP|ERR_SOCKET)/.test(code)) {
    return texts.unreachable
  }
  if (/^E[A-Z0-9]+$/.test(code)) return texts.storage
  if (error.name === 'SyntaxError' || /^(?:Z_|ERR_ENCODING_|ERR_INVALID_URL)/.test(code)) return texts.unreadable
  return null
}

/** Takes the parameters of each text from its first language, as `defineTexts` does, so they are typed only once. */
const inAllLanguages = <Texts extends object>(texts: { [Key in keyof Texts]: Record<Language, Texts[Key]> }) => texts

const messages = inAllLanguages({
  dbBusy: {
    en: 'The database was busy — please try again.',
    fr: 'La base de données était occupée — réessaie.',
    es: 'La base de datos estaba ocupada; inténtalo de nuevo.',
    ar: 'كانت قاعدة البيانات مشغولة — حاول مرة أخرى.',
  },
  dbDamaged: {
    en: 'Your library is damaged. The app repairs it at its next start, if this device has enough space.',
    fr: "Ta bibliothèque est endommagée. L'application la réparera à son prochain démarrage, si cet appareil a assez de place.",
    es: 'Tu biblioteca está dañada. La aplicación la reparará la próxima vez que se inicie, si este dispositivo tiene espacio suficiente.',
    ar: 'مكتبتك تالفة. سيصلحها التطبيق عند تشغيله في المرة القادمة إذا كانت في هذا الجهاز مساحة كافية.',
  },
  dbNewer: {
    en: 'Your data is from a newer version of the app. Update the app to open it.',
    fr: "Tes données viennent d'une version plus récente de l'application. Mets l'application à jour pour les ouvrir.",
    es: 'Tus datos son de una versión más reciente de la aplicación. Actualízala para abrirlos.',
    ar: 'بياناتك من إصدار أحدث من التطبيق. حدّث التطبيق لفتحها.',
  },
  diskFull: {
    en: 'This device is running out of space. Free some up and try again.',
    fr: 'Cet appareil manque de place. Libères-en un peu et réessaie.',
    es: 'Este dispositivo se está quedando sin espacio. Libera un poco e inténtalo de nuevo.',
    ar: 'أوشكت مساحة هذا الجهاز على النفاد. أخلِ بعض المساحة ثم حاول مرة أخرى.',
  },
  unreachable: {
    en: 'Network unreachable.',
    fr: 'Réseau inaccessible.',
    es: 'Red inaccesible.',
    ar: 'الشبكة غير متاحة.',
  },
  storage: {
    en: 'Storage error.',
    fr: 'Erreur de stockage.',
    es: 'Error de almacenamiento.',
    ar: 'خطأ في التخزين.',
  },
  unreadable: {
    en: "Couldn't read the response.",
    fr: 'Impossible de lire la réponse.',
    es: 'No se ha podido leer la respuesta.',
    ar: 'تعذّرت قراءة الاستجابة.',
  },
  generic: {
    en: 'Something went wrong.',
    fr: 'Un problème est survenu.',
    es: 'Algo ha salido mal.',
    ar: 'حدث خطأ ما.',
  },
  cancelled: {
    en: 'Request was cancelled.',
    fr: 'La requête a été annulée.',
    es: 'La solicitud se ha cancelado.',
    ar: 'تم إلغاء الطلب.',
  },
  interrupted: {
    en: 'That was interrupted — please try again.',
    fr: "L'action a été interrompue — réessaie.",
    es: 'La acción se ha interrumpido; inténtalo de nuevo.',
    ar: 'انقطع تنفيذ الطلب — حاول مرة أخرى.',
  },
  networkError: {
    en: 'Network error.',
    fr: 'Erreur réseau.',
    es: 'Error de red.',
    ar: 'خطأ في الشبكة.',
  },
  tlsRejected: {
    en: 'TLS certificate was rejected.',
    fr: 'Le certificat TLS a été rejeté.',
    es: 'Se ha rechazado el certificado TLS.',
    ar: 'تم رفض شهادة TLS.',
  },
  connectTimeout: {
    en: (seconds: number) =>
      `Couldn't connect within ${seconds}s. Check the address, or raise the connect timeout in Settings → Playback.`,
    fr: (seconds) =>
      `Impossible de se connecter en ${seconds} s. Vérifie l'adresse, ou augmente le délai de connexion dans Réglages → Lecture.`,
    es: (seconds) =>
      `No se ha podido conectar en ${seconds} s. Revisa la dirección o aumenta el tiempo de espera de conexión en Ajustes → Reproducción.`,
    ar: (seconds) =>
      `تعذّر الاتصال خلال ${countedSeconds.ar(seconds)}. تحقّق من العنوان، أو ارفع مهلة الاتصال في الإعدادات ← التشغيل.`,
  },
  serverReadTimeout: {
    en: (seconds: number) =>
      `The server stopped sending data after ${seconds}s. If it's just slow, raise the read timeout in Settings → Playback.`,
    fr: (seconds) =>
      `Le serveur a cessé d'envoyer des données après ${seconds} s. S'il est simplement lent, augmente le délai de lecture dans Réglages → Lecture.`,
    es: (seconds) =>
      `El servidor ha dejado de enviar datos tras ${seconds} s. Si solo va lento, aumenta el tiempo de espera de lectura en Ajustes → Reproducción.`,
    ar: (seconds) =>
      `توقّف الخادم عن إرسال البيانات بعد ${countedSeconds.ar(seconds)}. إن كان بطيئاً فحسب، ارفع مهلة القراءة في الإعدادات ← التشغيل.`,
  },
  portalNotAsked: {
    en: 'check did not reach the server',
    fr: "la vérification n'a pas atteint le serveur",
    es: 'la comprobación no llegó al servidor',
    ar: 'لم يصل التحقق إلى الخادم',
  },
  portalNoKey: {
    en: 'This device has no portal key. Ask your reseller for one.',
    fr: "Cet appareil n'a pas de clé du portail. Demandes-en une à ton revendeur.",
    es: 'Este dispositivo no tiene clave del portal. Pide una a tu revendedor.',
    ar: 'لا يوجد مفتاح بوابة على هذا الجهاز. اطلب واحدًا من الموزّع.',
  },
  portalKeyRefused: {
    en: "The portal no longer accepts this device's key.",
    fr: "Le portail n'accepte plus la clé de cet appareil.",
    es: 'El portal ya no acepta la clave de este dispositivo.',
    ar: 'لم تعد البوابة تقبل مفتاح هذا الجهاز.',
  },
  portalBusy: {
    en: 'The portal is busy. Try again later.',
    fr: 'Le portail est occupé. Réessaie plus tard.',
    es: 'El portal está ocupado. Inténtalo más tarde.',
    ar: 'البوابة مشغولة. حاول مرة أخرى لاحقاً.',
  },
  portalOutdated: {
    en: 'This version is too old for the portal. Update the app.',
    fr: "Cette version est trop ancienne pour le portail. Mets l'application à jour.",
    es: 'Esta versión es demasiado antigua para el portal. Actualiza la aplicación.',
    ar: 'هذا الإصدار قديم جداً بالنسبة إلى البوابة. حدّث التطبيق.',
  },
  portalFailed: {
    en: "The portal couldn't answer. Try again later.",
    fr: "Le portail n'a pas pu répondre. Réessaie plus tard.",
    es: 'El portal no pudo responder. Inténtalo más tarde.',
    ar: 'تعذّر على البوابة الرد. حاول مرة أخرى لاحقاً.',
  },
  epgStatus: {
    en: (status: number) => `EPG download failed (HTTP ${status}).`,
    fr: (status) => `Échec du téléchargement du guide (HTTP ${status}).`,
    es: (status) => `Error al descargar la guía (HTTP ${status}).`,
    ar: (status) => `فشل تنزيل دليل البرامج (HTTP ${status}).`,
  },
  epgNoSource: {
    en: 'This playlist has no EPG source yet.',
    fr: "Cette playlist n'a pas encore de source EPG.",
    es: 'Esta lista aún no tiene ninguna fuente EPG.',
    ar: 'لا يوجد مصدر EPG لهذه القائمة بعد.',
  },
  epgDownload: {
    en: "Couldn't download the EPG.",
    fr: 'Impossible de télécharger le guide.',
    es: 'No se ha podido descargar la guía.',
    ar: 'تعذّر تنزيل دليل البرامج (EPG).',
  },
  epgTooLarge: {
    en: 'This guide is too large: more than 128 MB.',
    fr: 'Ce guide est trop volumineux : plus de 128 Mo.',
    es: 'Esta guía es demasiado grande: más de 128 MB.',
    ar: 'دليل البرامج هذا كبير جداً: أكثر من 128 ميغابايت.',
  },
  epgFitsNothing: {
    en: 'This guide has nothing for the channels of this playlist.',
    fr: "Ce guide n'a rien pour les chaînes de cette playlist.",
    es: 'Esta guía no tiene nada para los canales de esta lista.',
    ar: 'لا يتضمّن هذا الدليل شيئاً لقنوات هذه القائمة.',
  },
  epgMalformed: {
    en: 'EPG file was malformed.',
    fr: 'Le fichier EPG était mal formé.',
    es: 'El archivo EPG tenía un formato incorrecto.',
    ar: 'كان ملف دليل البرامج تالفاً.',
  },
  looksXtream: {
    en: (() => 'This URL looks like an Xtream Codes endpoint, not a plain M3U.') as (status: number | null) => string,
    fr: () => "Cette URL ressemble à un point d'accès Xtream Codes, pas à un simple M3U.",
    es: () => 'Esta URL parece un endpoint de Xtream Codes, no un M3U simple.',
    ar: () => 'يبدو هذا الرابط نقطةَ وصول Xtream Codes وليس ملف M3U عادياً.',
  },
  credentials: {
    en: 'Your provider rejected these credentials.',
    fr: 'Ton fournisseur a rejeté ces identifiants.',
    es: 'Tu proveedor ha rechazado estas credenciales.',
    ar: 'رفض مزوّدك بيانات الاعتماد هذه.',
  },
  expired: {
    en: 'Your subscription with this provider has expired. Renew it there, then try again.',
    fr: 'Ton abonnement chez ce fournisseur a expiré. Renouvelle-le, puis réessaie.',
    es: 'Tu suscripción con este proveedor ha caducado. Renuévala y vuelve a intentarlo.',
    ar: 'انتهت صلاحية اشتراكك لدى هذا المزوّد. جدّده ثم حاول مرة أخرى.',
  },
  banned: {
    en: 'Your provider has suspended this account. Ask them to enable it again.',
    fr: 'Ton fournisseur a suspendu ce compte. Demande-lui de le réactiver.',
    es: 'Tu proveedor ha suspendido esta cuenta. Pídele que vuelva a activarla.',
    ar: 'أوقف مزوّدك هذا الحساب. اطلب منه إعادة تفعيله.',
  },
  notPlaylist: {
    en: "That link didn't contain a playlist. Check you copied the playlist URL, not the provider's web page.",
    fr: "Ce lien ne contenait pas de playlist. Vérifie que tu as copié l'URL de la playlist et non la page web du fournisseur.",
    es: 'Ese enlace no contenía una playlist. Comprueba que has copiado la URL de la playlist y no la web del proveedor.',
    ar: 'لم يحتوِ هذا الرابط على قائمة تشغيل. تأكد من نسخ رابط قائمة التشغيل وليس صفحة المزوّد على الويب.',
  },
  providerMalformed: {
    en: 'Provider response was malformed.',
    fr: 'La réponse du fournisseur était mal formée.',
    es: 'La respuesta del proveedor tenía un formato incorrecto.',
    ar: 'كانت استجابة المزوّد تالفة.',
  },
  providerNetwork: {
    en: 'Network error reaching the provider.',
    fr: 'Erreur réseau lors de la connexion au fournisseur.',
    es: 'Error de red al contactar con el proveedor.',
    ar: 'خطأ في الشبكة أثناء الوصول إلى المزوّد.',
  },
  providerTls: {
    en: 'TLS handshake with the provider failed.',
    fr: 'La négociation TLS avec le fournisseur a échoué.',
    es: 'Ha fallado el protocolo de enlace TLS con el proveedor.',
    ar: 'فشل تفاوض TLS مع المزوّد.',
  },
  providerReadTimeout: {
    en: (seconds: number) =>
      `The provider stopped sending data after ${seconds}s. If it's just slow, raise the read timeout in Settings → Playback.`,
    fr: (seconds) =>
      `Le fournisseur a cessé d'envoyer des données après ${seconds} s. S'il est simplement lent, augmente le délai de lecture dans Réglages → Lecture.`,
    es: (seconds) =>
      `El proveedor ha dejado de enviar datos tras ${seconds} s. Si solo va lento, aumenta el tiempo de espera de lectura en Ajustes → Reproducción.`,
    ar: (seconds) =>
      `توقّف المزوّد عن إرسال البيانات بعد ${countedSeconds.ar(seconds)}. إن كان بطيئاً فحسب، ارفع مهلة القراءة في الإعدادات ← التشغيل.`,
  },
  providerConnect: {
    en: "Couldn't connect to the provider. Check the address.",
    fr: "Impossible de se connecter au fournisseur. Vérifie l'adresse.",
    es: 'No se ha podido conectar con el proveedor. Revisa la dirección.',
    ar: 'تعذّر الاتصال بالمزوّد. تحقّق من العنوان.',
  },
  providerDns: {
    en: "Couldn't resolve the provider's host.",
    fr: "Impossible de résoudre l'hôte du fournisseur.",
    es: 'No se ha podido resolver el host del proveedor.',
    ar: 'تعذّر تحليل اسم مضيف المزوّد.',
  },
  providerError: {
    en: 'Provider server returned an error.',
    fr: 'Le serveur du fournisseur a renvoyé une erreur.',
    es: 'El servidor del proveedor ha devuelto un error.',
    ar: 'أعاد خادم المزوّد خطأ.',
  },
  providerStatus: {
    en: (status: number) => `Provider server returned HTTP ${status}.`,
    fr: (status) => `Le serveur du fournisseur a renvoyé HTTP ${status}.`,
    es: (status) => `El servidor del proveedor ha devuelto HTTP ${status}.`,
    ar: (status) => `أعاد خادم المزوّد HTTP ${status}.`,
  },
  providerErrorCredentials: {
    en: 'Provider server returned an error — check your username and password.',
    fr: "Le serveur du fournisseur a renvoyé une erreur — vérifie ton nom d'utilisateur et ton mot de passe.",
    es: 'El servidor del proveedor ha devuelto un error: revisa tu usuario y tu contraseña.',
    ar: 'أعاد خادم المزوّد خطأ — تحقّق من اسم المستخدم وكلمة المرور.',
  },
  providerStatusCredentials: {
    en: (status: number) => `Provider server returned HTTP ${status} — check your username and password.`,
    fr: (status) =>
      `Le serveur du fournisseur a renvoyé HTTP ${status} — vérifie ton nom d'utilisateur et ton mot de passe.`,
    es: (status) => `El servidor del proveedor ha devuelto HTTP ${status}: revisa tu usuario y tu contraseña.`,
    ar: (status) => `أعاد خادم المزوّد HTTP ${status} — تحقّق من اسم المستخدم وكلمة المرور.`,
  },
  providerErrorHost: {
    en: "Provider server returned an error — check the host address; that doesn't look like an Xtream Codes server.",
    fr: "Le serveur du fournisseur a renvoyé une erreur — vérifie l'adresse de l'hôte : elle ne ressemble pas à un serveur Xtream Codes.",
    es: 'El servidor del proveedor ha devuelto un error: revisa la dirección del host; no parece un servidor de Xtream Codes.',
    ar: 'أعاد خادم المزوّد خطأ — تحقّق من عنوان المضيف؛ فهو لا يبدو خادم Xtream Codes.',
  },
  providerStatusHost: {
    en: (status: number) =>
      `Provider server returned HTTP ${status} — check the host address; that doesn't look like an Xtream Codes server.`,
    fr: (status) =>
      `Le serveur du fournisseur a renvoyé HTTP ${status} — vérifie l'adresse de l'hôte : elle ne ressemble pas à un serveur Xtream Codes.`,
    es: (status) =>
      `El servidor del proveedor ha devuelto HTTP ${status}: revisa la dirección del host; no parece un servidor de Xtream Codes.`,
    ar: (status) => `أعاد خادم المزوّد HTTP ${status} — تحقّق من عنوان المضيف؛ فهو لا يبدو خادم Xtream Codes.`,
  },
  playlistLimit: {
    en: (most: number) => `You can have up to ${most} playlists. Delete one to add another.`,
    fr: (most) => `Tu peux avoir jusqu'à ${most} playlists. Supprimes-en une pour en ajouter une autre.`,
    es: (most) => `Puedes tener hasta ${most} listas. Elimina una para añadir otra.`,
    ar: (most) => `يمكنك إضافة ${most} قوائم تشغيل كحد أقصى. احذف واحدة لإضافة أخرى.`,
  },
  playlistGone: {
    en: 'This playlist is no longer there.',
    fr: "Cette playlist n'existe plus.",
    es: 'Esta lista ya no existe.',
    ar: 'لم تعد قائمة التشغيل هذه موجودة.',
  },
  playlistLocked: {
    en: "This playlist is locked and can't be changed here.",
    fr: 'Cette playlist est verrouillée et ne peut pas être modifiée ici.',
    es: 'Esta lista está bloqueada y no se puede cambiar aquí.',
    ar: 'قائمة التشغيل هذه مقفلة ولا يمكن تغييرها هنا.',
  },
})

const failureTexts = defineTexts(messages)

const tryLater = 'Try again later.'
const checkLogin = 'Check your username and password, then try again.'
const checkHost = "Check the host URL — that address doesn't look like an Xtream Codes server."
const responded = (status: number | null, advice: string) =>
  `Provider responded with ${status === null ? 'an error' : `HTTP ${status}`}. ${advice}`

/** The sentences for adding a playlist. Some say more than those in `messages`, but only in English. */
const importTexts = defineTexts({
  ...messages,
  generic: { ...messages.generic, en: 'Something went wrong validating these credentials.' },
  credentials: {
    ...messages.credentials,
    en: 'Provider rejected your credentials. Double-check the username and password.',
  },
  looksXtream: { ...messages.looksXtream, en: (status: number | null) => responded(status, tryLater) },
  providerStatus: { ...messages.providerStatus, en: (status: number) => responded(status, tryLater) },
  providerError: { ...messages.providerError, en: responded(null, tryLater) },
  providerStatusCredentials: {
    ...messages.providerStatusCredentials,
    en: (status: number) => responded(status, checkLogin),
  },
  providerErrorCredentials: { ...messages.providerErrorCredentials, en: responded(null, checkLogin) },
  providerStatusHost: { ...messages.providerStatusHost, en: (status: number) => responded(status, checkHost) },
  providerErrorHost: { ...messages.providerErrorHost, en: responded(null, checkHost) },
  providerMalformed: {
    ...messages.providerMalformed,
    en: "We couldn't read the provider's response. Make sure the host URL points to a real Xtream Codes server.",
  },
  providerDns: {
    ...messages.providerDns,
    en: "Couldn't resolve the provider's address. Your network may be blocking it (ISP DNS block, captive portal, or ad-blocker DNS). We tried a secure DNS fallback and that also failed — try a different network or VPN.",
  },
  providerConnect: {
    ...messages.providerConnect,
    en: "Couldn't connect to the provider. Check the host URL, or try a different network — the provider's server may be unreachable from here.",
  },
  connectTimeout: {
    ...messages.connectTimeout,
    en: (seconds: number) =>
      `Couldn't connect within ${seconds} seconds. Check the host URL — or, if the server is just slow, raise the connect timeout in Settings → Playback.`,
  },
  providerTls: {
    ...messages.providerTls,
    en: "Couldn't establish a secure connection to the provider. The certificate may be invalid or your network may be tampering with the connection.",
  },
  providerReadTimeout: {
    ...messages.providerReadTimeout,
    en: (seconds: number) =>
      `The provider's server stopped sending data after ${seconds} seconds. Try again, or raise the read timeout in Settings → Playback.`,
  },
  providerNetwork: {
    ...messages.providerNetwork,
    en: "Couldn't reach the server. Check the host URL and your internet connection.",
  },
})
