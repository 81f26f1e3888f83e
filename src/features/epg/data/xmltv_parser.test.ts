import { expect, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { XmltvParser, parseXmltvTimeOrNull, type XmltvChannel, type XmltvProgramme } from './xmltv_parser.ts'

const lines: string[] = []
configureLogger({ print: (line) => lines.push(line) })

function parse(...chunks: string[]) {
  const found: (XmltvChannel | XmltvProgramme)[] = []
  const parser = new XmltvParser(
    (channel) => found.push(channel),
    (programme) => found.push(programme),
    (channelId) => channelId !== 'unwanted',
  )
  for (const chunk of chunks) parser.push(chunk)
  parser.logSkipped()
  return found
}

const programme = (inside: string) =>
  `<programme start="20300101200000" stop="20300101210000" channel="1">${inside}</programme>`

for (const { what, title, reads } of [
  {
    what: 'entities',
    title: 'Tom &amp; Jerry &lt;3 &quot;x&quot; &apos;y&apos; &gt;',
    reads: `Tom & Jerry <3 "x" 'y' >`,
  },
  { what: 'numeric references', title: 'L&#39;&#201;t&#xe9; &#x1F600;', reads: "L'Été 😀" },
  { what: 'references that are none', title: '&#x110000; &none;', reads: '&#x110000; &none;' },
  { what: 'what is escaped twice', title: 'L&amp;#39;&amp;Eacute;t&eacute; &amp;amp;amp;', reads: "L'Été &amp;" },
  { what: 'a bare "&"', title: 'Q&A & more &', reads: 'Q&A & more &' },
  { what: 'a bare "<"', title: '1 < 2 <3 <', reads: '1 < 2 <3 <' },
  { what: 'CDATA', title: 'a &amp; <![CDATA[<b>&amp;</b> ]] >]]> c', reads: 'a & <b>&</b> ]] > c' },
  { what: 'comments', title: 'a<!-- <title>no</title> > -->b', reads: 'ab' },
  { what: 'markup inside', title: 'a <i class="x">b</i><br/> c', reads: 'a b c' },
  { what: 'blanks around', title: '\n\t Film \n', reads: 'Film' },
]) {
  test(`text with ${what}`, () => {
    expect(parse(programme(`<title>${title}</title><desc>next</desc>`))).toMatchObject([
      { title: reads, description: 'next' },
    ])
  })
}

test('no text of a guide has thousands of accents on a letter', () => {
  const text = `e${'\u0301'.repeat(5000)}`
  const texts = ['title', 'sub-title', 'desc', 'category'].map((name) => `<${name}>${text}</${name}>`)
  const [found] = parse(programme(texts.join('')))
  expect(found).toHaveProperty('description')
  expect(JSON.stringify(found).length).toBeLessThan(500)
})

const document = `\uFEFF<?xml version="1.0"?><!DOCTYPE tv SYSTEM "xmltv.dtd">
<tv generator='a > b'>
  <!-- <channel id="no"/> -->
  <channel id='a"1'><display-name>One &amp; all</display-name><display-name> </display-name><icon src="u?a=1&amp;b=2" /></channel>
  <channel id="2"/>
  <programme start = "20300101200000 +0100" stop='20300101210000 +0100' channel="a&quot;1" >
    <title lang="en">Film</title ><title>Second</title>
    <sub-title/><sub-title>Part 1</sub-title>
    <desc><![CDATA[A <b>]]> &#38; B</desc>
    <credits><director>D</director><actor role="x>y">E<image>http://e/a.jpg</image><url><![CDATA[http://e]]></url></actor><guest>no</guest></credits>
    <category>Drama</category><category>News</category><value>no</value>
    <rating system="x"><value>12</value></rating>
    <star-rating><value>0/10</value><value>3/5</value><value>16/20</value></star-rating>
  </programme>
</tv>`

test('a guide reads the same wherever its chunks end', () => {
  const whole = parse(document)
  const start = Date.UTC(2030, 0, 1, 19) / 1000
  expect(whole).toEqual([
    { id: 'a"1', displayNames: ['One & all'], iconUrl: 'u?a=1&b=2' },
    { id: '2', displayNames: [], iconUrl: null },
    {
      channelId: 'a"1',
      start,
      stop: start + 3600,
      title: 'Film',
      subTitle: 'Part 1',
      description: 'A <b> & B',
      cast: 'D, E',
      rating: '3/5',
      categories: ['Drama', 'News'],
    },
  ])
  for (let at = 1; at < document.length; at++) {
    expect(parse(document.slice(0, at), document.slice(at)), `split before ${document.slice(at, at + 20)}`).toEqual(
      whole,
    )
  }
  expect(parse(...document)).toEqual(whole)
})

test('a missing quotation mark costs one entry', () => {
  const broken = '<programme start="20300101200000" stop="20300101210000" channel="1><title>Lost</title></programme>'
  expect(parse(broken + programme('<title lang="en>Film</title><desc lang="en">Plot</desc>'))).toMatchObject([
    { title: 'Film', description: 'Plot' },
  ])
})

test('incomplete entries are skipped and counted', () => {
  lines.length = 0
  const feed = [
    '<channel><display-name>No id</display-name></channel>',
    '<programme start="soon" stop="20300101210000" channel="1"><title>No start</title></programme>',
    '<programme start="20300101200000" stop="20300101210000"><title>No channel</title></programme>',
    programme('<title></title><title>The first title counts</title>'),
    '<programme start="20300101200000" stop="later" channel="1"><title>Film</title></programme>',
    '<programme start="20300101200000" channel="unwanted"><title>Other</title></programme>',
  ]
  expect(parse(...feed)).toMatchObject([{ title: 'Film', stop: null }])
  expect(lines.join('')).toContain(
    'XMLTV: skipped 3 malformed programme(s) (2 with bad channel/start/stop attrs, 1 with empty titles) and 1 channel(s)',
  )
})

for (const [text, utc] of [
  ['20240301120000', '2024-03-01T12:00:00Z'],
  ['20240301120000 Z', '2024-03-01T12:00:00Z'],
  ['20240301120000 +0100', '2024-03-01T11:00:00Z'],
  ['20240301120000-0130', '2024-03-01T13:30:00Z'],
  [' 20240301120000 + 05 45 ', '2024-03-01T06:15:00Z'],
  ['20231231250000 +0000', '2024-01-01T01:00:00Z'],
  ['202403011200 +0100', '2024-03-01T11:00:00Z'],
  ['20240301120000 +01', '2024-03-01T11:00:00Z'],
  ['20240301120000 -1', '2024-03-01T13:00:00Z'],
  ['202403011200', '2024-03-01T12:00:00Z'],
  ['20240701120000 BST', '2024-07-01T11:00:00Z'],
  ['20240301120000 est', '2024-03-01T17:00:00Z'],
  ['20240301120000 +01:00', null],
  ['20240301120000 0100', null],
  ['20240301120000 CETA', null],
  ['2024030112', null],
  ['2024xx01120000', null],
  ['', null],
  [undefined, null],
] as const) {
  test(`the time ${text}`, () => {
    expect(parseXmltvTimeOrNull(text)).toBe(utc && Date.parse(utc) / 1000)
  })
}
