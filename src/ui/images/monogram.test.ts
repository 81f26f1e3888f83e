import { expect, test } from 'vitest'
import { monogramOf } from './monogram.ts'

test.each([
  ['  arte', 'A'],
  ['24 Horas', 'H'],
  ['24/7', '2'],
  ['★ !', '?'],
  ['', '?'],
  ['école', 'É'],
  ['الجزيرة', 'ا'],
])('"%s" gives %s', (name, monogram) => {
  expect(monogramOf(name)).toBe(monogram)
})
