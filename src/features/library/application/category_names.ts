import type { Ref } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Category } from '../../../database/records.ts'
import { appLanguage } from '../../../core/translations/app_language.ts'

/** Gives a name to the categories that the provider hasn't named. */
export function withNames<T>(ref: Ref<T>, categories: readonly Category[]): Category[] {
  return categories.map((category) =>
    category.name.trim() ? category : { ...category, name: texts(ref.watch(appLanguage)).unnamedCategory },
  )
}

const texts = defineTexts({
  unnamedCategory: { en: 'Category', fr: 'Catégorie', es: 'Categoría', ar: 'فئة' },
})
