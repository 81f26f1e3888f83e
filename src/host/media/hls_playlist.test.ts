import { expect, test } from 'vitest'
import { findSegmentKey, isAllUndecodable, playlistFrom, withOneRendition, rewritePlaylist } from './hls_playlist.ts'

test('all that a playlist names is led through us, and nothing of this machine', () => {
  const playlist = `#EXTM3U
#EXT-X-KEY:METHOD=AES-128,URI="/key?id=1",IV=0x1
#EXT-X-MAP:URI="file:///etc/passwd"
#EXTINF:4,
one.ts
#EXTINF:4,
file:///home/user/secret.ts
#EXTINF:4,
https://other.test/two.ts?a=b`
  expect(rewritePlaylist(playlist, 'http://tv.test/live/list.m3u8', (address) => `<${address}>`)).toBe(`#EXTM3U
#EXT-X-KEY:METHOD=AES-128,URI="<http://tv.test/key?id=1>",IV=0x1
#EXT-X-MAP:URI=""
#EXTINF:4,
<http://tv.test/live/one.ts>
#EXTINF:4,

#EXTINF:4,
<https://other.test/two.ts?a=b>`)
})

test('renditions that no browser without extra decoders plays', () => {
  const list = (...codecs: string[]) =>
    ['#EXTM3U', ...codecs.map((codec, i) => `#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="${codec}"\n${i}.m3u8`)].join('\n')
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2', 'avc1.64,ec-3'), [])).toBe(true)
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2', 'avc1.64,mp4a.40.2'), [])).toBe(false)
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2'), ['video/hevc'])).toBe(false)
  expect(isAllUndecodable('#EXTM3U\n#EXTINF:4,\none.ts', [])).toBe(false)
  expect(withOneRendition(list('avc1', 'hvc1'), 1).match(/\d\.m3u8/g)).toEqual(['1.m3u8'])
})

test('a list that ends before the address of its rendition is read at once', () => {
  for (const line of ['\n', '\r\n']) {
    const playlist = `#EXTM3U\n#EXT-X-STREAM-INF:CODECS="hvc1"\n${line.repeat(32)}`
    expect(isAllUndecodable(playlist, [])).toBe(false)
  }
})

test('a playlist from the middle of a film on, and with what its segments are encrypted', () => {
  const playlist = `#EXTM3U
#EXT-X-MEDIA-SEQUENCE:9
#EXT-X-MAP:URI="init.mp4"
#EXTINF:4.5,
one.ts
#EXT-X-KEY:METHOD=AES-128,URI="key"
#EXTINF:4,
#EXT-X-BYTERANGE:5@0
two.ts
#EXT-X-KEY:METHOD=AES-128,URI="key",IV=0xABC
#EXTINF:4,
three.ts
`
  for (const [seconds, leftOutSeconds, number, segments] of [
    [0, 0, 9, ['one', 'two', 'three']],
    [4.5, 4.5, 10, ['two', 'three']],
    [8.6, 8.5, 11, ['three']],
  ] as const) {
    const from = playlistFrom(playlist, seconds)
    expect(from.leftOutSeconds).toBe(leftOutSeconds)
    expect(from.text.match(/\w+(?=\.ts)/g)).toEqual(segments)
    expect(from.text).toContain('init.mp4')
    expect(from.text.match(/SEQUENCE:.*/g)).toEqual([`SEQUENCE:${number}`])
  }
  const keyOf = (segment: string) => findSegmentKey(playlist, 'http://tv.test/', `http://tv.test/${segment}.ts`)
  expect(keyOf('two')).toEqual({ address: 'http://tv.test/key', iv: 'a' })
  expect(keyOf('three')).toEqual({ address: 'http://tv.test/key', iv: 'ABC' })
})
