import { expect, test } from 'vitest'
import { redactHeaderValue, redactReportText } from './stream_secrets.ts'

const hidden = 'http://tv.test/live/<redacted>/<redacted>/3.ts'

test.each([
  ['Location', '/live/ann/secret/3.ts', hidden],
  ['Refresh', '5; url=/live/ann/secret/3.ts', `5; url=${hidden}`],
  ['Link', '</live/ann/secret/3.ts>; rel=next', `<${hidden}>; rel=next`],
])('the address in "%s" is whole but for its login', (name, value, told) => {
  expect(redactHeaderValue(name, value, 'http://tv.test/live/ann/secret/1.ts')).toBe(told)
})

test.each([
  ['iptv/K7Q9ZT2M4X/204/index.m3u8', 'iptv/<redacted>/204/index.m3u8'],
  ['iptv/qwertzuiop/204/index.m3u8', 'iptv/<redacted>/204/index.m3u8'],
  ['live/Ab3_-x%3D%3D.m3u8', 'live/<redacted>.m3u8'],
  ['s/00:1A:79:4B:2C:9E/sport-1/video.m3u8', 's/<redacted>/sport-1/video.m3u8'],
  ['mpegts?hash=secret&stream=12&extension=ts', 'mpegts?hash=<redacted>&stream=12&extension=ts'],
  ['ch/12?qwertzuiop', 'ch/12?<redacted>'],
  ['eurochannel1hd/83749283749.ts', 'eurochannel1hd/<redacted>.ts'],
])('a report tells the shape of %s, and no key', (path, shown) => {
  const report = { secrets: [], channelName: 'FR: Eurochannel 1 ᴴᴰ' }
  expect(redactReportText(report, `from http://tv.test/${path} at once`)).toBe(`from http://tv.test/${shown} at once`)
})
