import { expect, test } from 'vitest'
import { trackNames } from './track_names.ts'

test.each([
  ['en', ['fra', 'fre', 'eng'], ['French', 'French 2', 'English']],
  ['fr', ['de', 'ger,ger'], ['Allemand', 'Allemand 2']],
  ['es', ['pt-BR', 'Deutsch'], ['Portugués de Brasil', 'Deutsch']],
  ['fr', ['und', null, 'qaa'], ['Piste sans titre', 'Piste sans titre 2', 'Version originale']],
  ['ar', ['ara'], ['العربية']],
] as const)('in %s, tracks have the names of their languages', (language, codes, names) => {
  const tracks = codes.map((code, i) => ({ id: String(i), language: code, title: null, codec: 'subrip' }))
  expect(trackNames(tracks, language)).toEqual(names)
})

test.each([
  ['fre', 'Français', 'French'],
  ['fre', 'french', 'French'],
  ['fre', 'SDH', 'French · SDH'],
  [null, 'Commentary', 'Commentary'],
])('a track in %s with the title "%s" is called "%s"', (language, title, name) => {
  expect(trackNames([{ id: '1', language, title, codec: null }], 'en')).toEqual([name])
})
