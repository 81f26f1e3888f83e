import { counted } from '../../../../core/translations/counted.ts'
import { defineTexts } from '../../../../core/translations/languages.ts'

export const homeTexts = defineTexts({
  noChannels: { en: 'No channels yet', fr: 'Pas encore de chaînes', es: 'Aún no hay canales', ar: 'لا قنوات بعد' },
  noMovies: { en: 'No movies yet', fr: 'Pas encore de films', es: 'Aún no hay películas', ar: 'لا أفلام بعد' },
  noSeries: { en: 'No series yet', fr: 'Pas encore de séries', es: 'Aún no hay series', ar: 'لا مسلسلات بعد' },
  noPlaylistYet: {
    en: 'No playlist yet',
    fr: 'Pas encore de playlist',
    es: 'Aún no hay listas',
    ar: 'لا قائمة تشغيل بعد',
  },
  addOne: {
    en: 'Add one to start',
    fr: 'Ajoutes-en une pour commencer',
    es: 'Añade una para empezar',
    ar: 'أضف واحدة للبدء',
  },
  resume: {
    en: (name: string) => `Resume · ${name}`,
    fr: (name) => `Reprendre · ${name}`,
    es: (name) => `Reanudar · ${name}`,
    ar: (name) => `متابعة · ${name}`,
  },
  holdToResume: {
    en: (name: string) => `Hold to resume ${name}`,
    fr: (name) => `Maintiens pour reprendre ${name}`,
    es: (name) => `Mantén pulsado para reanudar ${name}`,
    ar: (name) => `اضغط مطولاً لمتابعة ${name}`,
  },
  backAgain: {
    en: 'Press Back again to exit',
    fr: 'Appuie encore sur Retour pour quitter',
    es: 'Pulsa Atrás otra vez para salir',
    ar: 'اضغط رجوع مرة أخرى للخروج',
  },
  newChannels: counted({
    en: { zero: 'No new channels', one: '1 new channel', other: '{n} new channels' },
    fr: { zero: 'Aucune nouvelle chaîne', one: '1 nouvelle chaîne', other: '{n} nouvelles chaînes' },
    es: { zero: 'Sin canales nuevos', one: '1 canal nuevo', other: '{n} canales nuevos' },
    ar: {
      zero: 'لا قنوات جديدة',
      one: 'قناة جديدة واحدة',
      two: 'قناتان جديدتان',
      few: '{n} قنوات جديدة',
      other: '{n} قناة جديدة',
    },
  }),
  newCategories: counted({
    en: { one: '1 category added', other: '{n} categories added' },
    fr: { zero: '0 catégorie ajoutée', one: '1 catégorie ajoutée', other: '{n} catégories ajoutées' },
    es: { one: '1 categoría añadida', other: '{n} categorías añadidas' },
    ar: {
      zero: 'لم تُضف فئات',
      one: 'أضيفت فئة واحدة',
      two: 'أضيفت فئتان',
      few: 'أضيفت {n} فئات',
      other: 'أضيفت {n} فئة',
    },
  }),
  noPlaylist: {
    en: 'Add a playlist before refreshing.',
    fr: 'Ajoute une playlist avant d’actualiser.',
    es: 'Añade una lista antes de actualizar.',
    ar: 'أضف قائمة تشغيل قبل التحديث.',
  },
  network: {
    en: "Couldn't reach your provider. Check your connection and try again.",
    fr: 'Fournisseur injoignable. Vérifie ta connexion et réessaie.',
    es: 'No se pudo contactar con tu proveedor. Revisa la conexión e inténtalo de nuevo.',
    ar: 'تعذّر الوصول إلى المزوّد. تحقق من الاتصال وحاول مرة أخرى.',
  },
})
