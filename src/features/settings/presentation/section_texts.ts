import { defineTexts } from '../../../core/translations/languages.ts'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import type { SettingsSection } from '../../locations.ts'

export const sectionIcons: Record<SettingsSection, IconName> = {
  appearance: 'appearance',
  language: 'language',
  playlists: 'playlists',
  playback: 'play',
  epg: 'guide',
  parental: 'lock',
  diagnostics: 'diagnose',
  about: 'info',
}

interface SectionText {
  label: string
  /** What the page holds, in a few words. */
  caption: string
  subtitle: string
}

export const sectionTexts = defineTexts<Record<SettingsSection, SectionText>>({
  appearance: {
    en: {
      label: 'Appearance',
      caption: 'theme · backdrop · motion',
      subtitle: 'How the app looks — theme, accent and motion.',
    },
    fr: {
      label: 'Apparence',
      caption: 'thème · fond · animations',
      subtitle: "L'allure de l'app : thème, accent et animations.",
    },
    es: {
      label: 'Apariencia',
      caption: 'tema · fondo · movimiento',
      subtitle: 'El aspecto de la app: tema, acento y movimiento.',
    },
    ar: { label: 'المظهر', caption: 'السمة · الخلفية · الحركة', subtitle: 'شكل التطبيق: السمة ولون التمييز والحركة.' },
  },
  language: {
    en: {
      label: 'Language',
      caption: 'app language · region',
      subtitle: 'Which language the app speaks, and how it reads.',
    },
    fr: {
      label: 'Langue',
      caption: "langue de l'app · région",
      subtitle: "La langue que parle l'app, et son sens de lecture.",
    },
    es: {
      label: 'Idioma',
      caption: 'idioma de la app · región',
      subtitle: 'El idioma que habla la app y su sentido de lectura.',
    },
    ar: { label: 'اللغة', caption: 'لغة التطبيق · المنطقة', subtitle: 'اللغة التي يتحدث بها التطبيق واتجاه قراءتها.' },
  },
  playlists: {
    en: {
      label: 'Playlists',
      caption: 'sources · refresh · credentials',
      subtitle: 'The IPTV sources this app loads channels from.',
    },
    fr: {
      label: 'Playlists',
      caption: 'sources · actualisation · identifiants',
      subtitle: "Les sources IPTV dont l'app charge les chaînes.",
    },
    es: {
      label: 'Listas',
      caption: 'fuentes · actualización · credenciales',
      subtitle: 'Las fuentes IPTV de las que la app carga los canales.',
    },
    ar: {
      label: 'قوائم التشغيل',
      caption: 'المصادر · التحديث · بيانات الدخول',
      subtitle: 'مصادر IPTV التي يحمّل التطبيق القنوات منها.',
    },
  },
  playback: {
    en: {
      label: 'Playback',
      caption: 'engine · buffer · hardware decode',
      subtitle: 'How streams start, buffer and decode.',
    },
    fr: {
      label: 'Lecture',
      caption: 'moteur · tampon · décodage matériel',
      subtitle: 'Comment les flux démarrent, se chargent et se décodent.',
    },
    es: {
      label: 'Reproducción',
      caption: 'motor · búfer · decodificación por hardware',
      subtitle: 'Cómo empiezan, se cargan y se decodifican las emisiones.',
    },
    ar: {
      label: 'التشغيل',
      caption: 'المحرك · التخزين المؤقت · فك الترميز',
      subtitle: 'كيف يبدأ البث ويُخزَّن مؤقتًا ويُفك ترميزه.',
    },
  },
  epg: {
    en: {
      label: 'EPG',
      caption: 'guide · auto-refresh',
      subtitle: 'How often the TV guide refreshes in the background.',
    },
    fr: {
      label: 'EPG',
      caption: 'guide · actualisation auto',
      subtitle: "La fréquence d'actualisation du guide TV en arrière-plan.",
    },
    es: {
      label: 'EPG',
      caption: 'guía · actualización automática',
      subtitle: 'Con qué frecuencia se actualiza la guía de TV en segundo plano.',
    },
    ar: { label: 'EPG', caption: 'الدليل · التحديث التلقائي', subtitle: 'كم مرة يُحدَّث دليل التلفزيون في الخلفية.' },
  },
  parental: {
    en: { label: 'Parental', caption: 'PIN · adult content', subtitle: 'Your PIN, and what it keeps out of sight.' },
    fr: {
      label: 'Parental',
      caption: 'code PIN · contenu adulte',
      subtitle: "Ton code PIN, et ce qu'il garde hors de vue.",
    },
    es: {
      label: 'Parental',
      caption: 'PIN · contenido para adultos',
      subtitle: 'Tu PIN, y lo que mantiene fuera de la vista.',
    },
    ar: {
      label: 'الرقابة الأبوية',
      caption: 'الرمز · محتوى البالغين',
      subtitle: 'رمزك السري، وما يُبقيه بعيدًا عن الأنظار.',
    },
  },
  diagnostics: {
    en: {
      label: 'Diagnostics',
      caption: 'errors · network · export',
      subtitle: 'What went wrong, and what to send when you ask for help.',
    },
    fr: {
      label: 'Diagnostic',
      caption: 'erreurs · réseau · export',
      subtitle: "Ce qui n'a pas marché, et quoi envoyer quand tu demandes de l'aide.",
    },
    es: {
      label: 'Diagnóstico',
      caption: 'errores · red · exportación',
      subtitle: 'Qué ha fallado y qué enviar cuando pidas ayuda.',
    },
    ar: {
      label: 'التشخيص',
      caption: 'الأخطاء · الشبكة · التصدير',
      subtitle: 'ما الذي تعطل، وما ترسله عندما تطلب المساعدة.',
    },
  },
  about: {
    en: {
      label: 'About',
      caption: 'version · crash reports',
      subtitle: 'This device and this build.',
    },
    fr: {
      label: 'À propos',
      caption: 'version · rapports',
      subtitle: 'Cet appareil et cette version.',
    },
    es: {
      label: 'Acerca de',
      caption: 'versión · informes',
      subtitle: 'Este dispositivo y esta versión.',
    },
    ar: { label: 'حول', caption: 'الإصدار · التقارير', subtitle: 'هذا الجهاز وهذا الإصدار.' },
  },
})
