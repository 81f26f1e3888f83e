import { expect, test } from 'vitest'
import { hostFingerprint, redactErrorText, redactLogLine, redactUrl, redactUrlCredentials } from './redaction.ts'

const host = `<host ${hostFingerprint('tv.example.com')}>`
const ip = (address: string) => `<host ${hostFingerprint(address)}>`

test.each([
  // credentials
  ['login Password = hunter2, next', 'login password: ***, next'],
  ['get.php?username=bob&password=x', 'get.php?username: ***'],
  ['sent {"password": "a,b", "type": "m3u"}', 'sent {"password": ***, "type": "m3u"}'],
  [String.raw`{"password":"a\"b,c","type":1}`, '{"password": ***,"type":1}'],
  [JSON.stringify(JSON.stringify({ password: 'a"b,c', type: 1 })), String.raw`"{\"password\": ***,\"type\":1}"`],
  ['password="a,b", next', 'password: ***, next'],
  ['x-access-token: abc, next', 'x-access-token: ***, next'],
  ['Authorization: Digest user, realm=b', 'Authorization: ***'],
  ['{"set-cookie":["a=1; path=/","b=2"]}', '{"set-cookie": ***'],
  ['opening /live/bob/secret/12.ts', 'opening /live/***/***/12.ts'],
  ['Access denied for user ann with password hunter2', 'Access denied for user *** with password ***'],
  ["denied for user 'ann b'@'tv' (using password: YES)", "denied for user ***@'tv' (using password: ***"],
  ['User ann is not active: the password is "two words", not x', 'User *** is not active: the password is ***, not x'],
  // addresses
  ['GET http://tv.example.com:8080/bob/secret/12.ts.', `GET http://${host}/<redacted>.`],
  ['(see https://tv.example.com/), then', `(see https://${host}), then`],
  ['from http://[2001:db8::1]:80/a', `from http://${ip('[2001:db8::1]')}/<redacted>`],
  ['from http://[2001:db8::1].', `from http://${ip('[2001:db8::1]')}.`],
  ['url_http://tv.example.com', `url_http://${host}`],
  // hosts without a scheme
  ['lookup of tv.example.com failed', `lookup of ${host} failed`],
  ['connect tv.example.com:8080 failed', `connect ${host} failed`],
  ['tv.example.com/http://tv.example.com/a b', `${host}/<redacted> b`],
  ['retry-attempt/tv.example.com', `retry-attempt/${host}`],
  ['connect ECONNREFUSED 192.0.2.7:8080', `connect ECONNREFUSED ${ip('192.0.2.7')}`],
  ['connect ECONNREFUSED 2001:db8:1:2:3:4:5:6:443', `connect ECONNREFUSED ${ip('[2001:db8:1:2:3:4:5:6]')}`],
  ['[2001:DB8::1]:80/a and ::ffff:192.0.2.7', `${ip('[2001:db8::1]')}/<redacted> and ${ip('[::ffff:c000:207]')}`],
])('the log line "%s" is masked', (line, masked) => {
  expect(redactLogLine(line)).toBe(masked)
})

test.each([
  'at 12:30:45 and 12:30:45.123, again 2024-01-31T12:30:45',
  'at open (/app/src/core/channel_list.ts:12:5)',
  'read guide.json, wrote Playlist.name and foo.bar',
  'wrong password for this account: the user has left, and the password is wrong',
  'waiting...is it version 1.2.3 or 1.2.3.4.5 of std::vector',
])('the log line "%s" stays readable', (line) => {
  expect(redactLogLine(line)).toBe(line)
})

test.each([
  ['failed:\n  http://tv.example.com/get.php?username=a&password=b now', 'failed: <url> now'],
  ['username=bob&api_key=1 password: x', 'username=***&api_key=*** password: ***'],
  ['{"url":"http://tv.example.com","password":"two words"}', '{"url":"<url> ***}'],
  ['Access denied for user ann with password x!', 'Access denied for user *** with password ***'],
  ['Cookie: a=1; b=2\nHTTP 403', 'Cookie: *** HTTP 403'],
  ['no route to tv.example.com:80/a or 192.0.2.7 in guide.json', 'no route to <host> or <host> in guide.json'],
  [`rejected ${'aB3'.repeat(10)}`, 'rejected <token>'],
  [redactLogLine('GET http://tv.example.com/a failed'), 'GET <url> failed'],
  ['é'.repeat(120), 'é'.repeat(120)],
  ['no '.repeat(100), `${'no '.repeat(40)}…`],
])('the error text "%s" is scrubbed, and a second time changes nothing', (text, scrubbed) => {
  expect(redactErrorText(text)).toBe(scrubbed)
  expect(redactErrorText(scrubbed)).toBe(scrubbed)
})

test.each([
  ['http://tv.example.com:8080/live/bob/secret/12.ts', 'http://tv.example.com:8080/live/<redacted>/<redacted>/12.ts'],
  ['http://tv.example.com/bob/secret/12', 'http://tv.example.com/<redacted>/<redacted>/12'],
  ['http://tv.example.com/bob/secret/film.mkv', 'http://tv.example.com/<redacted>/<redacted>/film.mkv'],
  [
    'http://a/get.php?username=b&p%61ss=c&type=m3u&x_auth=',
    'http://a/get.php?username=<redacted>&p%61ss=<redacted>&type=m3u&x_auth=<redacted>',
  ],
  ['https://bob:secret@a/x?q=a%20b', 'https://<redacted>@a/x?q=a%20b'],
  ['/storage/film.ts', '<redacted>'],
])('%s keeps its shape without credentials', (address, shown) => {
  expect(redactUrlCredentials(address)).toBe(shown)
})

test.each([
  [undefined, '<no url>'],
  ['not an address', `<url ${hostFingerprint('not an address')}>`],
  ['https://bob:x@TV.example.com:80/', `https://${host}`],
  ['rtmp://TV.example.com?key=1', `rtmp://${host}/<redacted>`],
])('redactUrl of %s', (address, shown) => {
  expect(redactUrl(address)).toBe(shown)
})

// A pattern that searches a line anew from each of its characters would need hours for these.
test('hostile lines of half a million characters get through', () => {
  const parts = [
    '<host ',
    ' ',
    'user ',
    'for user ',
    'password ',
    'password x "',
    ...'a a. a- 1.1 ab: :: :// a:// /live/a Aa.bb/ "password": " \\ !'.split(' '),
  ]
  for (const part of parts) {
    const run = part.repeat(500_000 / part.length)
    for (const start of ['', 'http://a', 'password', 'http://a/']) {
      const line = `${start}${run}! http://tv.example.com/x`
      expect(redactLogLine(line)).not.toContain('example')
      expect(redactErrorText(line)).not.toContain('example')
      expect(redactUrlCredentials(`${line}/b/3`)).not.toContain('x/b')
    }
  }
})
