import { defineLabels, type Language } from '../../../core/translations/languages.ts'
import type { IconName } from '../../../ui/icons/glyphs.ts'

/** The kinds of source that a playlist can be added from, in the order in which they are offered. */
export const onboardingSourceKinds = ['xtream', 'm3uUrl'] as const
export type OnboardingSourceKind = (typeof onboardingSourceKinds)[number]

export function describeSourceKind(kind: OnboardingSourceKind, language: Language) {
  return { ...texts(language)[kind], icon: icons[kind] }
}

const icons: Record<OnboardingSourceKind, IconName> = { xtream: 'account', m3uUrl: 'link' }

const texts = defineLabels<Record<OnboardingSourceKind, { title: string; subtitle: string }>>({
  xtream: {
    en: { title: 'Xtream Codes', subtitle: 'I have an account with my provider' },
    fr: { title: 'Xtream Codes', subtitle: "J'ai un compte chez mon fournisseur" },
    es: { title: 'Xtream Codes', subtitle: 'Tengo una cuenta con mi proveedor' },
    ar: { title: 'Xtream Codes', subtitle: 'لدي حساب مع مزود القنوات' },
  },
  m3uUrl: {
    en: { title: 'M3U URL', subtitle: 'I have a playlist link' },
    fr: { title: 'URL M3U', subtitle: "J'ai un lien de playlist" },
    es: { title: 'URL M3U', subtitle: 'Tengo un enlace de lista' },
    ar: { title: 'M3U URL', subtitle: 'لدي رابط قائمة تشغيل' },
  },
})
