import { expect, test } from 'vitest'
import { keyRows, type KeyboardLook } from './key_rows.ts'

const look: KeyboardLook = {
  alphabet: 'en',
  signs: false,
  kind: 'text',
  isTelevision: true,
  isRightToLeft: false,
  hasOtherAlphabet: false,
}

const printable = Array.from({ length: 0x7f - 0x20 }, (_, i) => String.fromCharCode(0x20 + i).toLowerCase())

test.each(['en', 'fr', 'es'] as const)('a password may hold any ASCII character: %s', (alphabet) => {
  for (const isTelevision of [true, false]) {
    const typed = [false, true]
      .flatMap((signs) => keyRows({ ...look, alphabet, signs, isTelevision }).flat())
      .flatMap(({ key }) => ('text' in key ? [key.text, ...key.variants] : []))
    expect(printable.filter((character) => !typed.includes(character))).toEqual([])
  }
})

test('Arabic letters keep their places while the other keys change sides', () => {
  const arabic = { ...look, alphabet: 'ar', isRightToLeft: true, hasOtherAlphabet: true } as const
  const faces = keyRows(arabic).map((row) => row.map(({ key }) => ('text' in key ? key.text : key.action)))
  expect(faces[1]).toEqual(['clear', ...'ضصثقفغعهخحج'.split('')])
  expect(faces[3]!.slice(0, 2)).toEqual(['signs', 'alphabet'])
  expect(faces[4]![0]).toBe('done')
})
