import { expect, test } from 'vitest'
import { castColours, castInitials, splitCast } from './cast_row.tsx'

for (const { name, initials } of [
  { name: 'Ana Maria Lind', initials: 'AL' },
  { name: 'cher', initials: 'C' },
  { name: 'e\u0301lodie  brun', initials: 'E\u0301B' },
]) {
  test(`${name} is shown as ${initials}`, () => expect(castInitials(name)).toBe(initials))
}

test('a cast names everybody once, and each has the same colours however they are written', () => {
  expect(splitCast(' Ana Lind, , Jo,Ana Lind، ليلى حداد')).toEqual(['Ana Lind', 'Jo', 'ليلى حداد'])
  // The published 32-bit FNV-1a hash of "a", 0xe40c292c, leads to these colours.
  expect(castColours('A')).toEqual(['#3a1f2d', '#6b374d'])
})
