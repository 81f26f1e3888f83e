/**
 * Holds sample texts in four languages for a provider's categories, stations, films, series and
 * guide. Each group of channels, films or series names its language, and that language is the key
 * to `words`, where the titles, plots and people to go with it stand. The type ties the two
 * together: a group can't name a language without words, and a new language doesn't compile until
 * `words` has an entry for it. The arrays aren't frozen and everyone who imports them shares them,
 * so sorting one in place would change it for all.
 */
export type Language = 'fr' | 'en' | 'es' | 'ar'

/**
 * Live categories. They have what programs trip over in real playlists: a comma, accents, and names from right to left.
 */
export const liveGroups: { name: string; language: Language; stations: string[] }[] = [
  {
    name: 'France | Général',
    language: 'fr',
    stations: ['Le Phare', 'Première Étoile', 'Info Continue', 'Météo & Marées', 'L’Été', 'Château', 'Forêts', 'Musée'],
  },
  {
    name: 'UK | News, Weather',
    language: 'en',
    stations: [
      'Lighthouse',
      'Capital Hour',
      'Business Desk',
      'Tides & Wind',
      'North',
      'South',
      'World Report',
      'Debate',
    ],
  },
  {
    name: 'España | Niños',
    language: 'es',
    stations: ['El Búho', 'Señal Niños', 'Pequeño Cine', 'Canción', 'Mañana', 'La Montaña', 'Fútbol Júnior', 'Ñandú'],
  },
  {
    name: 'العربية | أخبار',
    language: 'ar',
    stations: ['الميناء', 'الساعة الأولى', 'الطقس', 'الاقتصاد', 'صوت المدينة', 'العالم الآن', 'الصحة', 'الحوار'],
  },
  {
    name: 'UK | Sport',
    language: 'en',
    stations: [
      'Stadium',
      'Road Cycling',
      'Centre Court',
      'Motor Grid',
      'Green',
      'Slopes',
      'Harbour Sailing',
      '24/7 Replays',
    ],
  },
  {
    name: 'France | Cinéma, Séries',
    language: 'fr',
    stations: ['Grand Écran', 'Séance', 'Noir & Blanc', 'Énigmes', 'Comédie', 'Frissons', 'Épopée', 'Court Métrage'],
  },
  {
    name: 'العربية | أفلام',
    language: 'ar',
    stations: ['النجوم', 'سينما الصحراء', 'كلاسيك', 'مسلسلات', 'وثائقي', 'كوميديا', 'مغامرات', 'العائلة'],
  },
  {
    name: 'XXX | Adults 18+',
    language: 'en',
    stations: ['Midnight', 'After Hours', 'Late Lounge', 'Velvet', 'Night Owl', 'Red Room', 'Moonlight', 'Curtain'],
  },
]

/**
 * Two of the groups are English, so a language doesn't identify a group; its name or its place in
 * the list does. The first name has a comma, so a reader that splits an unquoted line at commas
 * would cut it after "Action".
 */
export const movieGroups: { name: string; language: Language }[] = [
  { name: 'Action, Aventure', language: 'fr' },
  { name: 'Drama', language: 'en' },
  { name: 'Comedia española', language: 'es' },
  { name: 'أفلام عربية', language: 'ar' },
  { name: 'Adults 18+', language: 'en' },
]

/**
 * One group for each language, unlike the films, which have a second English one. The two lists
 * therefore differ in length, and an index into one needn't exist in the other.
 */
export const seriesGroups: { name: string; language: Language }[] = [
  { name: 'Séries françaises', language: 'fr' },
  { name: 'Crime, Mystery', language: 'en' },
  { name: 'Series en español', language: 'es' },
  { name: 'مسلسلات', language: 'ar' },
]

/**
 * Each list is as long in one language as in the others, so an index that is valid for "fr" is
 * valid for "ar", too. Whoever adds a text to one language should add one to all four: otherwise
 * an index taken from the longer list gives undefined in the others.
 */
interface Words {
  /**
   * Whole hours ahead of UTC, the same all year, as there is no rule for summer time. With 3, noon
   * in UTC is 15:00 local time.
   */
  utcOffsetHours: number
  /**
   * The bare word, without a number or a space after it. "Épisode" has 7 letters but takes 8 bytes
   * in UTF-8, so lengths in bytes must not be counted in letters.
   */
  episode: string
  /**
   * The order is the same in each language: news, series, film, sport. Index 2 is "Cinéma",
   * "Movie" or "Película", so one index means one kind of programme everywhere.
   */
  genres: string[]
  people: string[]
  /**
   * Some have an ampersand, which JSON takes as it is but XML needs escaped.
   */
  plots: string[]
  /**
   * Seven for each language. Whoever counts on past the end has to wrap around: number 9 is index
   * 9 % 7 = 2.
   */
  programmes: string[]
  /**
   * Eight starts and eight ends give 64 different titles for each language; more titles than that
   * must repeat or carry something else that tells them apart.
   */
  titleStarts: string[]
  /**
   * These fit after each start, as none has to agree with it in gender or number. They begin
   * without a space, so whoever joins the two has to put one between: "Un été" and "sans fin"
   * would otherwise run together.
   */
  titleEnds: string[]
}

export const words: Record<Language, Words> = {
  fr: {
    utcOffsetHours: 1,
    episode: 'Épisode',
    genres: ['Information', 'Série', 'Cinéma', 'Sport'],
    people: ['Zoé Lefèvre', 'Anaïs Bélanger', 'Jérôme Forêt'],
    plots: [
      'Une équipe de pêcheurs découvre une île qui n’est sur aucune carte.',
      'À l’approche de l’hiver, un village entier cherche qui a volé la cloche.',
      'Deux sœurs héritent d’un hôtel, de ses dettes & de ses secrets.',
    ],
    programmes: [
      'Le journal',
      'Météo & mer',
      'L’énigme du phare',
      'Cuisine d’été',
      'La finale, en direct',
      'Ciné-club',
      'Débat',
    ],
    titleStarts: [
      'Le château',
      'La forêt',
      'Un été',
      'L’île',
      'Le dernier train',
      'Les étoiles',
      'Une lettre',
      'L’hôtel',
    ],
    titleEnds: ['de Noël', 'sans fin', 'à l’aube', 'en automne', 'du Nord', 'et la mer', 'à minuit', 'de papier'],
  },
  en: {
    utcOffsetHours: 0,
    episode: 'Episode',
    genres: ['News', 'Drama', 'Movie', 'Sports'],
    people: ['Siân Hughes', 'Tom O’Brien', 'Ada Whitlock'],
    plots: [
      'A lighthouse keeper answers a distress call that was sent forty years ago.',
      'Three strangers share the last train north & a suitcase that belongs to none of them.',
      'A retired judge opens the one case that she was told to forget.',
    ],
    programmes: [
      'News at the Hour',
      'Weather & Tides',
      'The Keeper',
      'Kitchen Table',
      'The Final, Live',
      'Late Film',
      'Question Hour',
    ],
    titleStarts: [
      'The Castle',
      'A Letter',
      'One Summer',
      'The Island',
      'The Last Train',
      'Stars',
      'The Orchard',
      'Hotel',
    ],
    titleEnds: [
      'at Dawn',
      'without End',
      'in Winter',
      'of the North',
      '& the Sea',
      'after Midnight',
      'of Paper',
      'by the Lake',
    ],
  },
  es: {
    utcOffsetHours: 1,
    episode: 'Episodio',
    genres: ['Noticias', 'Serie', 'Película', 'Deporte'],
    people: ['José Muñoz', 'Núria Peña', 'Begoña Ibáñez'],
    plots: [
      'Un niño encuentra en el desván el mapa de una montaña que ya no existe.',
      'La última panadería del pueblo recibe una visita inesperada.',
      '¿Quién apaga cada noche las luces del faro?',
    ],
    programmes: [
      'Noticias',
      'El tiempo',
      'Cuentos del búho',
      'Cocina de otoño',
      'La final, en directo',
      'Cine de la mañana',
      'Canciones',
    ],
    titleStarts: [
      'El castillo',
      'La montaña',
      'Un verano',
      'La isla',
      'El último tren',
      'Las señales',
      'Una canción',
      'El niño',
    ],
    titleEnds: [
      'de Navidad',
      'sin fin',
      'al amanecer',
      'en otoño',
      'del norte',
      'y el mar',
      'a medianoche',
      'de papel',
    ],
  },
  ar: {
    utcOffsetHours: 3,
    episode: 'الحلقة',
    genres: ['أخبار', 'مسلسل', 'فيلم', 'رياضة'],
    people: ['ليلى حداد', 'يوسف منصور', 'سلمى القاضي'],
    plots: [
      'صياد يعثر على رسالة كتبت قبل مئة عام.',
      'عائلة تعود إلى بيتها القديم قرب البحر وتكتشف سرًا.',
      'رحلة طويلة عبر الصحراء بحثًا عن مدينة منسية.',
    ],
    programmes: [
      'نشرة الأخبار',
      'حالة الطقس',
      'حكاية البحر',
      'مطبخ الصيف',
      'المباراة النهائية',
      'فيلم السهرة',
      'حوار المساء',
    ],
    titleStarts: ['القلعة', 'الغابة', 'الصيف', 'الجزيرة', 'القطار الأخير', 'النجوم', 'رسالة', 'المدينة'],
    titleEnds: [
      'عند الفجر',
      'بلا نهاية',
      'في الشتاء',
      'والبحر',
      'في الشمال',
      'بعد منتصف الليل',
      'من ورق',
      'قرب البحيرة',
    ],
  },
}
