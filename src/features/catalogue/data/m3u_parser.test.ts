import { expect, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { parseM3u, type M3uEntry } from './m3u_parser.ts'

async function parse(text: string, pieceLength = text.length): Promise<M3uEntry[]> {
  async function* pieces() {
    for (let start = 0; start < text.length; start += pieceLength) yield text.slice(start, start + pieceLength)
  }
  return (await Array.fromAsync(parseM3u(pieces()))).flat()
}

/** Reads the entry that the `#EXTINF` line begins. */
async function entryOf(extinf: string) {
  const [entry] = await parse(`#EXTM3U\n${extinf}\nhttp://host/1\n#EXTINF:0,end\nhttp://host/2`)
  return entry
}

test.each<[string, Partial<M3uEntry>]>([
  ['#EXTINF:-1 group-title="A\x07",One \x1b[2J&#27;', { name: 'One [2J', groupTitle: 'A' }],
  ['#EXTINF:-1,News', { name: 'News', tvgId: null, groupTitle: null, tvArchive: false, tvArchiveDays: 0 }],
  ['#EXTINF:-1 , News, at ten ', { name: 'News, at ten' }],
  [
    '#EXTINF:-1 group-title="News, Sports" tvg-id="a",CNN, live',
    { name: 'CNN, live', groupTitle: 'News, Sports', tvgId: 'a' },
  ],
  ["#EXTINF:-1 group-title='News, Sports',CNN", { name: 'CNN', groupTitle: 'News, Sports' }],
  ['#EXTINF:-1 tvg-name = "A, B" ,', { name: 'A, B' }],
  ['#EXTINF:-1 TVG-ID="a" tvg-id="b",X', { tvgId: 'b' }],
  ['#EXTINF:-1 tvg-id=bare group-title=Bare,X', { name: 'X', tvgId: 'bare', groupTitle: 'Bare' }],
  ['#EXTINF:-1 tvg-id="" tvg-logo="" group-title="",X', { tvgId: null, tvgLogo: null, groupTitle: null }],
  // Commas in front of attributes.
  ['#EXTINF:-1,tvg-id="a" group-title="News, live",X, 24/7', { name: 'X, 24/7', tvgId: 'a', groupTitle: 'News, live' }],
  [`#EXTINF:-1, tvg-id = 'a', group-title="G",E=mc2, a="b"`, { name: 'E=mc2, a="b"', tvgId: 'a', groupTitle: 'G' }],
  // An open quote ends with the word, and the name behind the next comma is still found.
  ['#EXTINF:-1 tvg-id="open group-title=G,X', { name: 'X', tvgId: '"open', groupTitle: 'G' }],
  // The only comma stands between quotes that don't belong together.
  ['#EXTINF:-1 tvg-id="a" tvg-logo="x,X"', { name: 'X"', tvgId: 'a', tvgLogo: '"x' }],
  ['#EXTINF:-1 catchup="default" catchup-days="7",X', { tvArchive: true, tvArchiveDays: 7 }],
  ['#EXTINF:-1 catchup="Default" catchup-days="0",X', { tvArchive: false, tvArchiveDays: 0 }],
  ['#EXTINF:-1 catchup=" TRUE " catchup-days="week",X', { tvArchive: true, tvArchiveDays: 0 }],
  [
    '#EXTINF:-1 catchup="flussonic" catchup-source="http://a/${start}",X',
    { tvArchive: true, catchupSource: 'http://a/${start}' },
  ],
  ['#EXTINF:-1 catchup="shift",X', { tvArchive: true, catchupSource: '?utc={utc}&lutc={lutc}' }],
  [
    '#EXTINF:-1 tvg-id="A&amp;E" tvg-logo="http://a?b&amp;c" group-title="Kids &amp; Co",L&#39;&eacute;t&eacute; &amp;amp;',
    { name: "L'été &amp;", tvgId: 'A&E', tvgLogo: 'http://a?b&amp;c', groupTitle: 'Kids & Co' },
  ],
  ['#EXTINF:-1 media="" tvg-type="Movie",X', { hasMediaMarker: true, tvgType: 'Movie' }],
])('%s', async (extinf, expected) => {
  expect(await entryOf(extinf)).toMatchObject(expected)
})

const groups = `\ufeff\r
#EXTM3U url-tvg="http://host/guide"\r
#EXTGRP: First &amp; last \r
#EXTINF:-1,A\r
#EXTVLCOPT:http-user-agent=x\r
http://host/a \r
#EXTINF:-1,B\r
http://host/b\r
#EXTGRP:Third\r
#EXTINF:-1 group-title="Own",C\r
http://host/c\r
\r
http://host/stray\r
#EXTINF:-1,D\r
#EXTINF:-1,\r
#EXTINF:-1,قناة 📺\r
http://host/e\r
#EXTINF:-1,no address`

test('the same entries, wherever the text is cut', async () => {
  const lines: string[] = []
  configureLogger({ print: (line) => lines.push(line) })
  const whole = await parse(groups)
  expect(whole.map(({ name, groupTitle, streamUrl }) => [name, groupTitle, streamUrl])).toEqual([
    ['A', 'First & last', 'http://host/a'],
    ['B', null, 'http://host/b'],
    ['C', 'Own', 'http://host/c'],
    ['قناة 📺', null, 'http://host/e'],
  ])
  expect(lines.filter((line) => line.includes('M3U'))).toEqual([
    expect.stringMatching(/stray URL at line 13 \(<host .{8}>, 17 chars\)/),
    expect.stringContaining('orphaned EXTINF "D"'),
    expect.stringContaining('EXTINF with no name'),
  ])
  for (const length of [1, 2, 7, 50]) expect(await parse(groups, length)).toEqual(whole)
  expect(await parse(groups.replaceAll('\r', ''))).toEqual(whole)
})

test.each([
  ['blank lines first', '\n\r\n#EXTM3U\n#EXTINF:0,A\nx\n', ['A', 'x']],
  ['a carriage return too many', '#EXTM3U\r\r\n#EXTINF:0,A\r\r\nx\r\r\n', ['A', 'x']],
  ['a carriage return without a new line', '#EXTM3U\n#EXTINF:0,A\rB\nx\ry\n', ['A\rB', 'x\ry']],
  ['a carriage return at the very end', '#EXTM3U\n#EXTINF:0,A\nx\r', ['A', 'x']],
  ['no header and no last line end', '#EXTINF:0,A\nx', ['A', 'x']],
])('lines with %s read the same wherever the text is cut', async (_, text, entry) => {
  for (let length = 1; length <= text.length; length++) {
    expect((await parse(text, length)).map(({ name, streamUrl }) => [name, streamUrl])).toEqual([entry])
  }
})

test.each([
  ['a web page', '\n <!DOCTYPE html>\n<html>', 'notPlaylistFormat'],
  ['a header in small letters', '#extm3u\n#EXTINF:0,A\nhttp://host/a', 'notPlaylistFormat'],
  ['a page that is one long line', '<html>'.repeat(20_000), 'notPlaylistFormat'],
  ['blank lines', '\n \n', 'noEntries'],
  ['nothing but the header', '#EXTM3U\n', 'noEntries'],
])('%s is no playlist', async (_, text, reason) => {
  await expect(parse(text, 10_000)).rejects.toMatchObject({ name: 'M3uNotAPlaylistException', reason })
})

test('a line of 65,536 characters is read, a longer one skipped', async () => {
  const extinf = (length: number) => '#EXTINF:0,'.padEnd(length, 'x')
  const header = '#EXTM3U url-tvg='.padEnd(70_000, 'x')
  const text = `${header}\n#PLAYLIST:TV\n${extinf(65_536)}\nhttp://host/1\n${extinf(65_537)}\n${extinf(500_000)}\n#EXTINF:0,A\nhttp://host/2\n`
  for (const length of [1000, text.length]) {
    expect((await parse(text, length)).map(({ name }) => name.length)).toEqual([65_526, 1])
  }
})

test('500,000 entries are the most', async () => {
  const entries = (count: number) => '#EXTM3U\n' + '#EXTINF:0,A\nx\n'.repeat(count)
  expect(await parse(entries(500_000))).toHaveLength(500_000)
  await expect(parse(entries(500_001))).rejects.toMatchObject({ name: 'M3uTooLargeException' })
})
