/*
 * Holds the texts about casting to another device, in English, French, Spanish and Arabic. Most
 * entries are plain texts, while those that name the receiver are functions, since its name is
 * known only at run time. The table goes through `defineTexts`, as the texts of other features do.
 */
import { defineTexts } from '../../../core/translations/languages.ts'

/**
 * Exported by itself as well as being the `stop` entry of `castTexts`, so a change here shows in
 * both places.
 */
export const stopCasting = {
  en: 'Stop casting',
  fr: 'Arrêter la diffusion',
  es: 'Detener la transmisión',
  ar: 'إيقاف البث',
}

/**
 * Three entries tell of a stream that doesn't play: `refused` and `cannotCast` only state it,
 * while `cannotDecode` also names the codec or container as the usual cause. The French and
 * Spanish texts address the user informally ("ton", "tu"), which new ones should keep up.
 */
export const castTexts = defineTexts({
  castTo: { en: 'Cast to…', fr: 'Caster sur…', es: 'Transmitir a…', ar: 'بث إلى…' },
  casting: { en: 'Casting', fr: 'Diffusion', es: 'Transmitiendo', ar: 'جاري البث' },
  castingTo: {
    // Only the English function writes out the type of its parameter, and the others leave it to
    // inference. For a receiver called "Kitchen", this gives "Casting to Kitchen".
    en: (receiver: string) => `Casting to ${receiver}`,
    fr: (receiver) => `Diffusion sur ${receiver}`,
    es: (receiver) => `Transmitiendo a ${receiver}`,
    ar: (receiver) => `البث إلى ${receiver}`,
  },
  stop: stopCasting,
  stopping: { en: 'Stopping…', fr: 'Arrêt en cours…', es: 'Deteniendo…', ar: 'جارٍ الإيقاف…' },
  stillPlays: {
    // The name can't simply be put before a fixed text: it comes first in English, French and
    // Spanish, but in the middle of the Arabic sentence. So each language builds its whole
    // sentence.
    en: (receiver: string) => `${receiver} is still playing`,
    fr: (receiver) => `${receiver} est encore en lecture`,
    es: (receiver) => `${receiver} sigue reproduciendo`,
    ar: (receiver) => `لا يزال ${receiver} يبث`,
  },
  wasSent: {
    en: 'It plays what you last sent there. Until it stops, your provider may refuse other channels.',
    fr: "C'est ce que tu y as envoyé en dernier. Tant que la lecture continue, ton fournisseur peut refuser d'autres chaînes.",
    es: 'Es lo último que enviaste allí. Hasta que se detenga, tu proveedor puede rechazar otros canales.',
    ar: 'إنه آخر ما أرسلته إليه. وإلى أن يتوقف قد يرفض مزوّدك القنوات الأخرى.',
  },
  letPlay: { en: 'Keep playing', fr: 'Laisser continuer', es: 'Dejar que siga', ar: 'متابعة البث' },
  searching: {
    en: 'Searching for cast devices…',
    fr: "Recherche d'appareils de diffusion…",
    es: 'Buscando dispositivos de transmisión…',
    ar: 'جاري البحث عن أجهزة البث…',
  },
  noneFound: {
    en: 'No cast devices found',
    fr: 'Aucun appareil de diffusion trouvé',
    es: 'No se encontraron dispositivos de transmisión',
    ar: 'لم يتم العثور على أجهزة بث',
  },
  sameNetwork: {
    en: 'Make sure your Chromecast is on the same Wi-Fi network.',
    fr: 'Vérifie que ton Chromecast est sur le même réseau Wi-Fi.',
    es: 'Comprueba que tu Chromecast esté en la misma red Wi-Fi.',
    ar: 'تأكد من أن جهاز Chromecast متصل بنفس شبكة Wi-Fi.',
  },
  notConnected: {
    en: "Couldn't connect to that device",
    fr: 'Impossible de se connecter à cet appareil',
    es: 'No se pudo conectar con ese dispositivo',
    ar: 'تعذّر الاتصال بهذا الجهاز',
  },
  refused: {
    en: 'Cast device rejected this stream',
    fr: "L'appareil de diffusion a rejeté ce flux",
    es: 'El dispositivo de transmisión rechazó este flujo',
    ar: 'رفض جهاز البث هذا البث',
  },
  cannotCast: {
    en: "Can't cast this stream",
    fr: 'Impossible de caster ce flux',
    es: 'No se puede transmitir este flujo',
    ar: 'تعذّر بث هذا المحتوى',
  },
  cannotDecode: {
    en: "Your Chromecast rejected this stream. This usually means the codec or container isn't supported on the receiver.",
    fr: "Ton Chromecast a rejeté ce flux. En général, son codec ou son conteneur n'est pas pris en charge par le récepteur.",
    es: 'Tu Chromecast rechazó este flujo. Normalmente significa que el receptor no admite su códec o su contenedor.',
    ar: 'رفض جهاز Chromecast هذا البث. يعني ذلك عادةً أن المستقبِل لا يدعم ترميزه أو حاويته.',
  },
})
