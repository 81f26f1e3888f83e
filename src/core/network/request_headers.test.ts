import { expect, test } from 'vitest'
import { sourceRequestHeaders, UserAgentPresets } from './request_headers.ts'

const vlc = UserAgentPresets.VLC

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
  expect(sourceRequestHeaders({ userAgent, customHeaders })).toEqual({ 'User-Agent': sent })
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
  const headers = sourceRequestHeaders({ userAgent: '', customHeaders: { [name]: value } })
  expect(headers).toEqual({ ...(sent !== undefined && { [name]: sent }), 'User-Agent': vlc })
})
