import { expect, test } from 'vitest'
import { HttpFailure, type HttpClient } from '../../../core/network/http.ts'
import { hasStreamsElsewhere } from './listed_streams.ts'

const login = { host: 'http://link.test', username: 'ann', password: 'secret' }
const from = (first: number) => (stream: number) => stream >= first
const all = from(1)
const none = () => false

test.each([
  { when: 'all streams come from both servers', here: all, there: all, isElsewhere: false },
  { when: 'the list begins with a heading', here: from(2), there: from(2), isElsewhere: false },
  { when: 'only the other server has streams', here: none, there: all, isElsewhere: true },
  { when: 'so it is behind two headings', here: none, there: from(3), isElsewhere: true },
  { when: 'so it is behind a group that is off', here: none, there: from(900), isElsewhere: true },
  { when: 'so it is in a short list', here: none, there: from(3), count: 4, isElsewhere: true },
  { when: 'no server has any', here: none, there: none, isElsewhere: false },
  { when: "the account's server is silent", here: () => null, there: all, isElsewhere: false },
])('$when: elsewhere is $isElsewhere', async ({ here, there, count = 2000, isElsewhere }) => {
  const asked: string[] = []
  const entries = Array.from(
    { length: count },
    (_, i) => `#EXTINF:-1,TV\nhttp://other.test/live/ann/secret/${i + 1}.ts`,
  )
  const http: HttpClient = async ({ url }) => {
    const stream = /(\d+)\.ts$/.exec(url)?.[1]
    if (stream) asked.push(url)
    const isThere = !stream || (url.startsWith(login.host) ? here : there)(Number(stream))
    if (isThere === null) throw new HttpFailure('receiveTimeout', '')
    const body = new Blob([stream ? '' : ['#EXTM3U', ...entries].join('\n')]).stream()
    return { status: isThere ? 200 : 404, headers: {}, url, body }
  }
  expect(await hasStreamsElsewhere(http, 'http://link.test/get.php', login)).toBe(isElsewhere)
  expect(asked.length).toBeLessThan(20)
})
