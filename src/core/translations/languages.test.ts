import { expect, test } from 'vitest'
import { formatCount, parseSupportedLocale, resolveLanguage } from './languages.ts'

test.each([
  { chosen: 'es', device: ['en-GB'], language: 'es' },
  { chosen: null, device: ['de', 'fr-CA', 'en'], language: 'fr' },
  { chosen: null, device: ['ar_EG'], language: 'ar' },
  { chosen: null, device: ['de', 'ja', 'iw'], language: 'en' },
  { chosen: null, device: [], language: 'en' },
] as const)('$chosen on a device in $device gives $language', ({ chosen, device, language }) => {
  expect(resolveLanguage(chosen, device)).toBe(language)
})

test('a stored language counts only when it is exactly one of ours', () => {
  expect(['fr', 'EN', 'en-US', 'de', '', null].map(parseSupportedLocale)).toEqual(['fr', null, null, null, null, null])
})

test('counts are grouped as the language does, in Arabic too with the digits 0 to 9', () => {
  expect(formatCount('en', 12345)).toBe('12,345')
  expect(formatCount('ar', 12345)).toMatch(/^12\D345$/)
})
