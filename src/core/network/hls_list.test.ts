import { expect, test } from 'vitest'
import { isHlsList, readHlsList, type HlsKey } from './hls_list.ts'

const address = 'http://tv.test/live/list.m3u8?token=1'
const named = (...names: string[]) => names.map((name) => ({ address: name && `http://tv.test/${name}` }))
const key = (name: string, iv: string | null = null): HlsKey => ({
  method: 'AES-128',
  address: `http://tv.test/live/${name}`,
  iv,
})

test.each<[what: string, text: string, expected: object]>([
  [
    'lines that end as on Windows, a mark of the byte order, spaces and empty lines',
    '\uFEFF\r\n#EXTM3U\r\n  #EXT-X-TARGETDURATION: 5\r\n\r\n#EXT-X-MEDIA-SEQUENCE: 7 \r\n#EXTINF:4.5,\r\n\r\n one.ts \r\n#EXT-X-ENDLIST\r\n',
    { segments: named('live/one.ts'), firstNumber: 7, targetSeconds: 5, isComplete: true },
  ],
  [
    'addresses of every kind, files of this machine and control characters',
    '#EXTM3U\n#EXTINF:4,\none.ts?a=b\n#EXTINF:4,\n/two.ts\n#EXTINF:4,\n//tv.test/three.ts\n#EXTINF:4,\nfile:///etc/passwd\n#EXTINF:4,\nfi\0ve.ts',
    {
      segments: named('live/one.ts?a=b', 'two.ts', 'three.ts', '', ''),
      firstNumber: 0,
      targetSeconds: null,
      isComplete: false,
    },
  ],
  [
    'a complaint of the server',
    '#EXTM3U\nWarning: date() in list.php\n#EXTINF:4,\none.ts\ntwo.ts\n',
    { segments: named('live/one.ts'), lines: ['#EXTM3U', '#EXTINF:4,', 'one.ts'].map((text) => ({ text, place: 0 })) },
  ],
  [
    'durations of every kind',
    '#EXTM3U\n#EXTINF:4\n1\n#EXTINF: 4.25,News, 20:15\n2\n#EXTINF:-1,\n3\n#EXTINF:,\n4',
    { segments: [4, 4.25, 0, 0].map((seconds) => ({ seconds })) },
  ],
  [
    'variants, their sound and subtitles, with commas and names in quotes',
    `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="One, URI=no",URI="sound.m3u8"
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="Two",URI=""
#EXT-X-MEDIA:URI="/texts.m3u8",TYPE=SUBTITLES,GROUP-ID="a"
#EXT-X-STREAM-INF:AVERAGE-BANDWIDTH=1,NAME="HD,BANDWIDTH=2",BANDWIDTH=300,CODECS="avc1.64,mp4a.40.2",AUDIO="a"
# the best
hd.m3u8
#EXT-X-STREAM-INF:
sd.m3u8`,
    {
      variants: [
        { address: 'http://tv.test/live/hd.m3u8', bandwidth: 300, codecs: 'avc1.64,mp4a.40.2', soundGroup: 'a' },
        { address: 'http://tv.test/live/sd.m3u8', bandwidth: 0, codecs: '', soundGroup: null },
      ],
      renditions: [
        { type: 'AUDIO', group: 'a', address: 'http://tv.test/live/sound.m3u8' },
        { type: 'AUDIO', group: 'a', address: '' },
        { type: 'SUBTITLES', group: 'a', address: 'http://tv.test/texts.m3u8' },
      ],
      segments: [],
    },
  ],
  ['a variant without its address', `#EXTM3U\n#EXT-X-STREAM-INF:CODECS="hvc1"\n${'\r\n'.repeat(32)}`, { variants: [] }],
  [
    'keys, until none is needed',
    `#EXTM3U
#EXTINF:4,
1
#EXT-X-KEY:METHOD=AES-128,URI="a,b",IV=0X0aBC
#EXTINF:4,
2
#EXTINF:4,
3
#EXT-X-KEY:URI=key,METHOD=AES-128
#EXTINF:4,
4
#EXT-X-KEY:METHOD=none
#EXTINF:4,
5`,
    { segments: [null, key('a,b', '0aBC'), key('a,b', '0aBC'), key('key'), null].map((key) => ({ key })) },
  ],
  [
    'parts of files, each from the end of the one before where nothing else is said',
    `#EXTM3U
#EXT-X-MAP:URI="a.mp4",BYTERANGE="9@0"
#EXTINF:4,
#EXT-X-BYTERANGE:100@9
a.mp4
#EXT-X-BYTERANGE:50
#EXTINF:4,
a.mp4
#EXTINF:4,
#EXT-X-BYTERANGE:20
b.mp4
#EXTINF:4,
c.mp4`,
    {
      segments: [{ start: 9, length: 100 }, { start: 109, length: 50 }, { start: 0, length: 20 }, null].map(
        (bytes) => ({
          bytes,
          hasHead: true,
        }),
      ),
    },
  ],
  [
    'breaks, and a tag that only counts them',
    '#EXTM3U\n#EXT-X-DISCONTINUITY-SEQUENCE:3\n#EXTINF:4,\n1\n#EXT-X-DISCONTINUITY\n#EXTINF:4,\n2\n#EXTINF:4,\n3',
    { segments: [false, true, false].map((isBreak) => ({ isBreak, hasHead: false })) },
  ],
])('a list with %s', (_, text, expected) => {
  expect(isHlsList(text)).toBe(true)
  expect(readHlsList(text, address)).toMatchObject(expected)
})
