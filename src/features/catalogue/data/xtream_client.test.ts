import { expect, test } from 'vitest'
import { XtreamClient } from './xtream_client.ts'

const answerTo = (text: string) => {
  const credentials = { host: 'http://host', username: '', password: '' }
  const client = new XtreamClient(credentials, async ({ url }) => {
    return { status: 200, headers: {}, url, body: new Response(text).body! }
  })
  return client.getJson('get_live_streams')
}

test.each([
  ['empty objects', `[${'{},'.repeat(2_000_000)}{}]`],
  ['empty lists', `[${'[],'.repeat(2_000_000)}[]]`],
  ['values', `{${'"a":0,'.repeat(9_000_000)}"b":0}`],
])('an answer with millions of %s is refused, and does not fill the memory', async (_, text) => {
  await expect(answerTo(text)).rejects.toThrow('more entries than any list')
})

test('what PHP gets wrong is mended, also where a piece of a long answer ends', async () => {
  const count = 200_000
  const names = Array.from({ length: count }, () => String.raw`"L\'été \\"`)
  const answer = await answerTo(`Warning: no [index]\n[{"names":[\u0001${names.join()}]}]`)
  expect(answer).toEqual([{ names: Array.from({ length: count }, () => "L'été \\") }])
})
