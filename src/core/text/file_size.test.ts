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
  expect(formatFileSize(bytes, 'ar')).toBe(text)
  expect(formatFileSize(bytes, 'fr')).toBe(text.replace('.', ',').replace('B', 'o'))
})
