/*
 * Checks the functions that change or judge playlists, without network or ffmpeg. Each test parses
 * a text with `readHlsList`, passes the result on, and compares the lines or the verdict that come
 * back.
 */
import { expect, test } from 'vitest'
import { readHlsList } from '../../core/network/hls_list.ts'
import { isAllUndecodable, playlistFrom, rewritePlaylist, withOneVariant } from './hls_playlist.ts'

const read = (text: string) => readHlsList(text, 'http://tv.test/live/list.m3u8')

test('all that a playlist names is led through us, and nothing of this machine', () => {
  // Holds odd input on purpose: a blank first line, a key address without quotes, and a quote that
  // is never closed. File addresses become empty, while their lines stay.
  const playlist = `\r
#EXTM3U
#EXT-X-KEY:METHOD=AES-128,URI="/key?id=1",IV=0x1
#EXT-X-KEY:METHOD=AES-128,URI=key
#EXT-X-MAP:URI="init.mp4",URI="file:///etc/passwd
#EXTINF:4,
one.ts
#EXTINF:4,
file:///home/user/secret.ts
#EXTINF:4,
https://other.test/two.ts?a=b`
  expect(rewritePlaylist(read(playlist), (address) => `<${address}>`)).toBe(`#EXTM3U
#EXT-X-KEY:METHOD=AES-128,URI="<http://tv.test/key?id=1>",IV=0x1
#EXT-X-KEY:METHOD=AES-128,URI="<http://tv.test/live/key>"
#EXT-X-MAP:URI="<http://tv.test/live/init.mp4>",URI=""
#EXTINF:4,
<http://tv.test/live/one.ts>
#EXTINF:4,

#EXTINF:4,
<https://other.test/two.ts?a=b>`)
})

test('variants that no browser without extra decoders plays', () => {
  const list = (...codecs: string[]) =>
    read(
      ['#EXTM3U', ...codecs.map((codec, i) => `#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="${codec}"\n${i}.m3u8`)].join('\n'),
    )
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2', 'avc1.64,ec-3'), [])).toBe(true)
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2', 'avc1.64,mp4a.40.2'), [])).toBe(false)
  expect(isAllUndecodable(list('hvc1.1.6,mp4a.40.2'), ['video/hevc'])).toBe(false)
  // A playlist without variants needs its own check, since `every` is true for an empty list.
  expect(isAllUndecodable(read('#EXTM3U\n#EXTINF:4,\none.ts'), [])).toBe(false)
  expect(withOneVariant(list('avc1', 'hvc1'), 1).lines.map(({ text }) => text)).toEqual([
    '#EXTM3U',
    '#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS="hvc1"',
    '1.m3u8',
  ])
})

test('a playlist from the middle of a film on', () => {
  const playlist = read(`#EXTM3U
#EXT-X-MEDIA-SEQUENCE:9
#EXT-X-MAP:URI="init.mp4"
#EXTINF:4.5,
#EXT-X-BYTERANGE:5@20
film.ts
#EXT-X-KEY:METHOD=AES-128,URI="key"
#EXTINF:4,

#EXT-X-BYTERANGE:6
film.ts
#EXTINF:4,
three.ts
#EXT-X-ENDLIST
`)
  // At 4.5 the first segment ends exactly there and is left out, so the number is 9 + 1. Its bytes
  // 5@20 end before byte 25, so the next range, a bare 6, must become 6@25. At 8.6 two are left
  // out, 4.5 + 4 = 8.5, as the third ends at 12.5.
  for (const [seconds, leftOutSeconds, number, segments] of [
    [0, 0, 9, ['5@20', 'film.ts', '6', 'film.ts', 'three.ts']],
    [4.5, 4.5, 10, ['6@25', 'film.ts', 'three.ts']],
    [8.6, 8.5, 11, ['three.ts']],
  ] as const) {
    const from = playlistFrom(playlist, seconds)
    const text = from.list.lines.map((line) => line.text).join('\n')
    expect(from.leftOutSeconds).toBe(leftOutSeconds)
    expect(text.match(/(?<=^|BYTERANGE:)[\w@]+(\.ts)?$/gm)).toEqual(segments)
    for (const kept of ['init.mp4', 'URI="key"', '#EXT-X-ENDLIST']) expect(text).toContain(kept)
    // Matches all such lines, so an old number left beside the new one would fail.
    expect(text.match(/SEQUENCE:.*/g)).toEqual([`SEQUENCE:${number}`])
  }
})
