import { expect, test } from 'vitest'
import { formatFileSize } from './file_size.ts'

test.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1_048_576, '1.0 MB'],
  [1_610_612_736, '1.5 GB'],
])('%i bytes are %s', (bytes, text) => {
  expect(formatFileSize(bytes, 'en')).toBe(text)
  expect(formatFileSize(bytes, 'fr')).toBe(text.replace('.', ',').replace('B', 'o'))
})

test('Arabic has units of its own', () => {
  expect(formatFileSize(1_572_864, 'ar')).toBe('1.5 ميغابايت')
})
