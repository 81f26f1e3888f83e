import { failureTable, type RecordingFailure } from '../../../core/errors/failure_table.ts'
import { defineTexts, type Language } from '../../../core/translations/languages.ts'

/** A sentence that tells why a recording failed, or null if `stored` is no known code. */
export function recordingOutcomeText(stored: string, language: Language): string | null {
  const code = oldMessages[stored] ?? stored
  return Object.hasOwn(outcomes, code) ? outcomeTexts(language)[code as OutcomeCode] : null
}

/** The sentences that older versions stored in place of a code. */
const oldMessages: Record<string, OutcomeCode> = {
  'Channel was deleted before scheduled start': 'failure_channel_deleted',
  'Channel or playlist missing at fire time': 'failure_source_missing',
  'Background recording unavailable on this device': 'failure_background_unavailable',
  'Recording exceeded disk budget': 'failure_disk_budget',
  'Recording interrupted': 'failure_interrupted',
  'Connection timeout': 'failure_connection_timeout',
  'Stream timed out': 'failure_stream_timeout',
  'Connection error': 'failure_connection',
}

const outcomes = {
  failure_channel_deleted: {
    en: 'Channel was deleted before the start time',
    fr: "La chaîne a été supprimée avant l'heure de début",
    es: 'El canal se eliminó antes de la hora de inicio',
    ar: 'حُذفت القناة قبل موعد البدء',
  },
  failure_source_missing: {
    en: 'Channel or playlist missing at start time',
    fr: 'Chaîne ou playlist introuvable au démarrage',
    es: 'Faltaba el canal o la lista al empezar',
    ar: 'القناة أو قائمة التشغيل غير موجودة عند البدء',
  },
  failure_background_unavailable: {
    en: "Background recording isn't available on this device",
    fr: "L'enregistrement en arrière-plan n'est pas disponible sur cet appareil",
    es: 'La grabación en segundo plano no está disponible en este dispositivo',
    ar: 'التسجيل في الخلفية غير متاح على هذا الجهاز',
  },
  failure_disk_budget: {
    en: 'Recording went over its storage limit',
    fr: "L'enregistrement a dépassé sa limite de stockage",
    es: 'La grabación superó su límite de almacenamiento',
    ar: 'تجاوز التسجيل حد التخزين المسموح',
  },
  failure_interrupted: {
    en: 'Recording interrupted',
    fr: 'Enregistrement interrompu',
    es: 'Grabación interrumpida',
    ar: 'انقطع التسجيل',
  },
  failure_unexpected: {
    en: 'Recording stopped because of a problem',
    fr: 'L’enregistrement s’est arrêté à cause d’un problème',
    es: 'La grabación se detuvo por un problema',
    ar: 'توقف التسجيل بسبب مشكلة',
  },
  failure_connection_timeout: {
    en: 'The provider took too long to answer',
    fr: 'Le fournisseur a mis trop de temps à répondre',
    es: 'El proveedor tardó demasiado en responder',
    ar: 'استغرق المزوّد وقتًا طويلًا للرد',
  },
  failure_stream_timeout: {
    en: 'The stream went quiet',
    fr: 'Le flux ne donne plus rien',
    es: 'La transmisión dejó de enviar datos',
    ar: 'توقف البث عن إرسال البيانات',
  },
  failure_connection: {
    en: "Couldn't reach the provider",
    fr: 'Impossible de joindre le fournisseur',
    es: 'No se pudo conectar con el proveedor',
    ar: 'تعذّر الوصول إلى المزوّد',
  },
  failure_hls_unstable: {
    en: 'The stream was too unstable to record',
    fr: 'Le flux était trop instable pour être enregistré',
    es: 'La transmisión era demasiado inestable para grabarla',
    ar: 'كان البث غير مستقر بحيث يتعذّر تسجيله',
  },
  failure_source_changed: {
    en: "This channel's address changed, so the app can't be sure it's the same channel",
    fr: 'L’adresse de cette chaîne a changé : impossible d’être sûr qu’il s’agit de la même chaîne',
    es: 'La dirección de este canal cambió, así que no se puede asegurar que sea el mismo canal',
    ar: 'تغيّر عنوان هذه القناة، لذا لا يمكن التأكد من أنها القناة نفسها',
  },
  failure_source_ambiguous: {
    en: "More than one channel in the playlist matches this recording, so it can't be tied to a single channel",
    fr: 'Plusieurs chaînes de la playlist correspondent à cet enregistrement : impossible de le relier à une seule chaîne',
    es: 'Varios canales de la lista coinciden con esta grabación, así que no se puede asociar a uno solo',
    ar: 'تطابق هذا التسجيل أكثر من قناة في قائمة التشغيل، لذا لا يمكن ربطه بقناة واحدة',
  },
  failure_source_unprovable: {
    en: "The app couldn't confirm which channel this recording is for",
    fr: 'L’application n’a pas pu confirmer la chaîne concernée par cet enregistrement',
    es: 'La aplicación no pudo confirmar para qué canal es esta grabación',
    ar: 'تعذّر على التطبيق تأكيد القناة التي يخصها هذا التسجيل',
  },
  failure_capacity_exceeded: {
    en: "Your provider's connection limit was already in use when this recording was due to start",
    fr: 'La limite de connexions de ton fournisseur était déjà utilisée au moment où cet enregistrement devait démarrer',
    es: 'El límite de conexiones de tu proveedor ya estaba en uso cuando esta grabación debía empezar',
    ar: 'كان حد الاتصالات لدى المزوّد مستخدَمًا بالكامل عندما كان من المفترض أن يبدأ هذا التسجيل',
  },
  failure_socket_unavailable: {
    en: "The previous recording didn't free up the connection in time",
    fr: "L'enregistrement précédent n'a pas libéré la connexion à temps",
    es: 'La grabación anterior no liberó la conexión a tiempo',
    ar: 'لم يُفرِج التسجيل السابق عن الاتصال في الوقت المناسب',
  },
  failure_login_refused: failureTable.account.sentence,
  failure_storage: {
    en: "Couldn't save to storage",
    fr: 'Impossible d’enregistrer sur le stockage',
    es: 'No se pudo guardar en el almacenamiento',
    ar: 'تعذّر الحفظ في التخزين',
  },
  failure_hls_encrypted: {
    en: "This stream is encrypted and can't be recorded",
    fr: 'Ce flux est chiffré et ne peut pas être enregistré',
    es: 'Esta transmisión está cifrada y no se puede grabar',
    ar: 'هذا البث مشفّر ولا يمكن تسجيله',
  },
  failure_hls_unsupported_format: {
    en: "This stream's format isn't supported for recording",
    fr: 'Le format de ce flux n’est pas pris en charge pour l’enregistrement',
    es: 'El formato de esta transmisión no es compatible para grabar',
    ar: 'صيغة هذا البث غير مدعومة للتسجيل',
  },
  failure_unusable_media: {
    en: "Couldn't record anything usable",
    fr: 'Impossible d’enregistrer un contenu utilisable',
    es: 'No se pudo grabar nada utilizable',
    ar: 'تعذّر تسجيل أي محتوى صالح للعرض',
  },
} satisfies Record<RecordingFailure, unknown> & Record<string, Record<Language, string>>
export type OutcomeCode = keyof typeof outcomes
const outcomeTexts = defineTexts(outcomes)
