import { expect, test } from 'vitest'
import { sourceRequestHeaders, UserAgentPresets } from './request_headers.ts'

const vlc = UserAgentPresets.VLC
const address = 'http://tv.test:8080/live/1.ts'
const source = { host: 'http://tv.test', m3uUrl: null, userAgent: '', customHeaders: {} }

test.each<{ when: string; userAgent: string; customHeaders?: Record<string, string>; sent: string }>([
  { when: 'a preset', userAgent: 'TiviMate', sent: UserAgentPresets.TiviMate },
  { when: 'a preset in another case', userAgent: 'tivimate', sent: 'tivimate' },
  { when: 'a name that every object has', userAgent: 'constructor', sent: 'constructor' },
  { when: 'blanks', userAgent: '  ', sent: vlc },
  { when: 'a line break', userAgent: 'a\r\nX: b', sent: vlc },
  { when: 'a header of any case', userAgent: 'Mine', customHeaders: { 'user-agent ': '  Own/1.0 ' }, sent: 'Own/1.0' },
  {
    when: 'an unusable header before a usable one',
    userAgent: 'Mine',
    customHeaders: { 'User-Agent': 'a\nb', 'USER-AGENT': 'Own/2.0' },
    sent: 'Own/2.0',
  },
  { when: 'only an unusable header', userAgent: 'Mine', customHeaders: { 'User-Agent': 'a\nb' }, sent: 'Mine' },
])('the user agent of $when', ({ userAgent, customHeaders = {}, sent }) => {
  expect(sourceRequestHeaders({ ...source, userAgent, customHeaders }, address)).toEqual({ 'User-Agent': sent })
})

test.each([
  { name: 'Referer', value: ' http://a ', sent: 'http://a' },
  { name: "X!#$%&'*+-.^_`|~9", value: 'a\tb', sent: 'a\tb' },
  { name: 'X Token', value: 'a' },
  { name: 'X-Tokén', value: 'a' },
  { name: '', value: 'a' },
  { name: 'X-Token', value: ' ' },
  { name: 'X-Token', value: 'a\r\nX-Other: b' },
  { name: 'X-Token', value: 'a\x7f' },
])('the header "$name" with the value "$value"', ({ name, value, sent }) => {
  const headers = sourceRequestHeaders({ ...source, customHeaders: { [name]: value } }, address)
  expect(headers).toEqual({ ...(sent !== undefined && { [name]: sent }), 'User-Agent': vlc })
})

test.each([
  { to: 'http://tv.test:8080/a', isOwn: true },
  { to: 'https://www.tv.test/a', isOwn: true },
  { to: 'http://lists.test/a', isOwn: true },
  { to: 'http://cdn.tv.test/a', isOwn: false },
  { to: 'http://tv.test.evil.test/a', isOwn: false },
  { to: 'http://evil.test/http://tv.test', isOwn: false },
  { to: 'rtsp://tv.test@evil.test/a', isOwn: false },
  { to: 'nothing', isOwn: false },
])('headers that may log in are sent to $to: $isOwn', ({ to, isOwn }) => {
  const login = { cookie: 'id=1', Authorization: 'Basic YTpi', 'X-Key': '7' }
  const playlist = { ...source, m3uUrl: 'http://lists.test/get', customHeaders: { ...login, Referer: 'http://a' } }
  const plain = { Referer: 'http://a', 'User-Agent': vlc }
  expect(sourceRequestHeaders(playlist, to)).toEqual(isOwn ? { ...login, ...plain } : plain)
})
